/*
 * Looks up the lucide icon for a template id, with one table for images and one for videos. Both
 * tables pass through the same factory, which takes its id type from the keys of the table.
 */
import {
  BadgeCheck,
  Camera,
  Cog,
  Columns2,
  Focus,
  LayoutGrid,
  type LucideIcon,
  Megaphone,
  Mountain,
  PackageOpen,
  PencilLine,
  Rotate3d,
  RotateCw,
  Ruler,
  ScanSearch,
  Square,
  UserRound,
  Video,
} from 'lucide-react';

/**
 * TypeScript tries the overloads in order: a literal id from the table gives an icon for certain,
 * while a plain string may give undefined, which the caller has to handle.
 */
interface FindIcon<Id extends string> {
  (id: Id): LucideIcon;
  (id: string): LucideIcon | undefined;
}

const createFinder =
  <Id extends string>(icons: Record<Id, LucideIcon>): FindIcon<Id> =>
  (id: string) =>
    icons[id as Id];

export const imageTemplateIcon = createFinder({
  custom: PencilLine,
  'white-main': Square,
  scene: Mountain,
  'selling-points': BadgeCheck,
  detail: ScanSearch,
  'size-params': Ruler,
  'function-analysis': Cog,
  'multi-angle': Rotate3d,
  'person-usage': UserRound,
  comparison: Columns2,
  'promotion-poster': Megaphone,
  'detail-page-long': LayoutGrid,
});

export const videoTemplateIcon = createFinder({
  custom: PencilLine,
  'stable-showcase': Video,
  'camera-push': Focus,
  'camera-orbit': Rotate3d,
  turntable: RotateCw,
  'detail-motion': ScanSearch,
  'scene-atmosphere': Mountain,
  'person-usage': UserRound,
  'function-demo': Camera,
  'unboxing-display': PackageOpen,
  'brand-commercial': BadgeCheck,
  'ecommerce-spot': LayoutGrid,
});
