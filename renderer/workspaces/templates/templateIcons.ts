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

const imageIcons: Record<string, LucideIcon> = {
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
};

const videoIcons: Record<string, LucideIcon> = {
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
};

export const imageTemplateIcon = (id: string): LucideIcon | undefined => imageIcons[id];
export const videoTemplateIcon = (id: string): LucideIcon | undefined => videoIcons[id];
