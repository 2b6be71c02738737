/*
 * Draws a table of prices per model, with one tab for images and one for videos. Three catalogues
 * start from what the page store already holds and are then read again through the bridge after
 * mounting. Three price functions turn their differing records into one row shape, so the list
 * draws any row the same way. Image rows put the cloud models before the domestic ones, and video
 * rows choose their wording by how a job is settled.
 */
import { use, useEffect, useState } from 'react';
import { formatCredits } from '../../../shared/creditPricing.ts';
import { type DomesticImageModelDefinition, getDomesticImageModelById } from '../../../shared/domesticImageModels.ts';
import type { ManagedImageModel, ManagedVideoModel, VideoResolution } from '../../../shared/records/models.ts';
import { classNames } from '../../ui/classNames.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { takeCatalogue } from '../../page/takeCatalogue.ts';
import { PageReference } from '../../page/usePage.ts';
import { Tabs } from '../../ui/Tabs.tsx';
import { Tag } from '../../ui/Tag.tsx';
import { providerDisplayName, qualityLabel } from '../../works/displayNames.ts';
import styles from './ModelPriceTable.module.css';

interface PriceRow {
  id: string;
  name: string;
  provider: string;
  /**
   * Finished texts that also serve as React keys of the tags, so they must differ within a row.
   */
  prices: string[];
}

/** What every model costs, whether it is open to this account or not. What can't be read again stays as it was known. */
export function ModelPriceTable() {
  const page = use(PageReference);
  const [media, setMedia] = useState<'image' | 'video'>('image');
  // The initialiser runs at the first render only; without a page around the table the list starts
  // empty.
  const [cloudModels, setCloudModels] = useState(() => page?.store.get().managedImageModels ?? []);
  const [domesticModels, setDomesticModels] = useState(() => page?.store.get().domesticImageModels ?? []);
  const [videoModels, setVideoModels] = useState(() => page?.store.get().managedVideoModels ?? []);
  useEffect(() => {
    const bridge = window.lensmora;
    // A failed read sets nothing, so the rows from the store stay; without this handler the
    // rejection would go unhandled.
    const keepKnown = (): void => undefined;
    bridge.listManagedImageModels().then(takeCatalogue(setCloudModels), keepKnown);
    bridge.listDomesticImageModels().then(takeCatalogue(setDomesticModels), keepKnown);
    bridge.listManagedVideoModels().then(takeCatalogue(setVideoModels), keepKnown);
  }, []);
  // A domestic model without a single price above zero gets no row, unlike cloud models, which are
  // listed whatever they cost.
  const pricedModels = domesticModels.map(priceDomesticImages).filter(({ prices }) => prices.length > 0);
  const rows =
    media === 'image' ? [...cloudModels.map(priceCloudImages), ...pricedModels] : videoModels.map(priceVideos);
  return (
    <section className={classNames('surface', styles.table)}>
      <header>
        <h2>{uiTexts.pricing}</h2>
        <Tabs
          look="segments"
          label={uiTexts.pricing}
          value={media}
          tabs={[
            { id: 'image', label: '图片模型' },
            { id: 'video', label: '视频模型' },
          ]}
          onChange={setMedia}
        />
      </header>
      <ul aria-label={media === 'image' ? '图片模型' : '视频模型'}>
        {rows.map(({ id, name, provider, prices }) => (
          <li key={id}>
            <strong>{name}</strong>
            <span className="muted">{provider}</span>
            <div>
              {prices.map((price) => (
                <Tag key={price}>{price}</Tag>
              ))}
            </div>
          </li>
        ))}
      </ul>
    </section>
  );
}

function priceCloudImages({
  providerId,
  modelId,
  displayName,
  qualities,
  pointsByQuality,
}: ManagedImageModel): PriceRow {
  return {
    id: `${providerId}:${modelId}`,
    name: displayName,
    provider: providerDisplayName(providerId),
    prices: qualities.map((quality) => `${qualityLabel(quality)} ${formatCredits(pointsByQuality[quality] ?? 0)} / 张`),
  };
}

/** Of a shipped model the catalogue may leave out what is known. */
function priceDomesticImages(model: Partial<DomesticImageModelDefinition>): PriceRow {
  const known = getDomesticImageModelById(model.id ?? '');
  // The later spread wins: the catalogue's own fields replace the known ones, and the defaults
  // fill in what neither has. With no name in either, the id, taken out just before, stands in.
  const { id = '', name = id, provider = '', sizePresets = [], pointsBySize } = { ...known, ...model };
  return {
    id: `${provider}:${id}`,
    name,
    provider: providerDisplayName(provider),
    prices: sizePresets.flatMap((preset) => {
      // A size with no price or a price of zero is left out: presets A and B with 12 points for A
      // alone give one text.
      const points = pointsBySize?.[preset.id] ?? 0;
      return points > 0 ? [`${preset.label} ${formatCredits(points)} / 张`] : [];
    }),
  };
}

function priceVideos(model: ManagedVideoModel): PriceRow {
  const { providerId, modelId, displayName, resolutions, settlementMode } = model;
  // Keeps the order of the model's resolutions. Only undefined is dropped, so a price of 0 is
  // still shown: if 720p and 1080p are listed and only 720p has points, one text comes out,
  // beginning with 720P.
  const list = (points: Partial<Record<VideoResolution, number>> | undefined, per: string): string[] =>
    resolutions.flatMap((resolution) => {
      const value = points?.[resolution];
      return value === undefined ? [] : [`${resolution.toUpperCase()} ${per} ${formatCredits(value)}`];
    });
  let prices: string[];
  if (settlementMode === 'completion_tokens') {
    prices = list(model.reservationPointsByResolution, '最多预留');
    // Without amounts per resolution, one amount for the whole model is used, and failing that a
    // sentence without a number.
    if (prices.length === 0) {
      const { reservationPoints } = model;
      prices = [
        reservationPoints !== undefined ? `最多预留 ${formatCredits(reservationPoints)}` : '生成前按服务端报价预留积分',
      ];
    }
    // Added after the emptiness check above, which would otherwise never find the list empty.
    prices.push('完成后按实际生成用量结算');
  } else {
    prices = list(model.pointsPerSecondByResolution, '每秒');
    if (prices.length === 0) prices = ['以服务端报价为准'];
  }
  return { id: `${providerId}:${modelId}`, name: displayName, provider: providerDisplayName(providerId), prices };
}
