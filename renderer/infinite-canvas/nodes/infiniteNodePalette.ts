/*
 * Holds the node kinds that the user can add to the canvas, each with its label, description and
 * icon and, for some, a starting prompt or preset. The icon lookup tries this list first, then a
 * second table for kinds that can't be added, and ends at the plain picture icon, so it has an
 * answer for any kind.
 */
import {
  AlignLeft,
  Clapperboard,
  FileOutput,
  Image,
  Images,
  Layers,
  LayoutGrid,
  type LucideIcon,
  Repeat,
  StickyNote,
  Upload,
} from 'lucide-react';
import type { ProductShotPresetId } from '../../../shared/productShotPresets.ts';
import type { WorkflowNodeKind } from '../../../shared/records/workflow.ts';

export interface InfiniteNodePaletteEntry {
  kind: WorkflowNodeKind;
  label: string;
  description: string;
  icon: LucideIcon;
  defaultPrompt?: string;
  defaultPresetId?: ProductShotPresetId;
}

/** The kinds of nodes that the user can add. */
export const infiniteNodePalette: readonly InfiniteNodePaletteEntry[] = [
  { kind: 'imageQueue', label: '图片队列', description: '批量导入并显示全部待处理图片', icon: Images },
  {
    kind: 'promptExtract',
    label: '文本节点',
    description: '使用文本模型回答问题、改写或生成文本',
    icon: AlignLeft,
    defaultPrompt: '',
  },
  {
    kind: 'imageToImage',
    label: '生图节点',
    description: '可切换文生图、商品图生图或参考图生图',
    icon: Image,
    defaultPrompt: '保留商品主体，替换为高级商业摄影背景',
    defaultPresetId: 'scene',
  },
  {
    kind: 'video',
    label: '视频节点',
    description: '图生视频任务',
    icon: Clapperboard,
    defaultPrompt: '镜头缓慢推进，商品细节高光流动',
  },
  { kind: 'collection', label: '结果汇总', description: '收集所有成功输出', icon: Layers },
];

/**
 * Being partial, this table lets a kind be missing without a type error: `textToImage` is in
 * neither list and so gets `Image`.
 */
const unaddableKindIcons: Partial<Record<WorkflowNodeKind, LucideIcon>> = {
  upload: Upload,
  loop: Repeat,
  note: StickyNote,
  prompt: AlignLeft,
  detailPage: LayoutGrid,
  export: FileOutput,
};

/** Every other kind makes or shows pictures. */
export const getInfiniteNodeKindIcon = (kind: WorkflowNodeKind): LucideIcon =>
  infiniteNodePalette.find((entry) => entry.kind === kind)?.icon ?? unaddableKindIcons[kind] ?? Image;
