/*
 * Maps the icon names written in the topics to lucide components, which keeps the topics plain
 * data that can be serialised for the search.
 */
import {
  Brush,
  CircleQuestionMark,
  CircleUserRound,
  Clapperboard,
  Image,
  Images,
  ListVideo,
  Settings2,
  ShieldCheck,
  Sparkles,
  Wallet,
  Workflow,
} from 'lucide-react';

export const tutorialIcons = {
  sparkles: Sparkles,
  wallet: Wallet,
  image: Image,
  queue: ListVideo,
  video: Clapperboard,
  library: Images,
  canvas: Brush,
  workflow: Workflow,
  personal: CircleUserRound,
  settings: Settings2,
  shield: ShieldCheck,
  help: CircleQuestionMark,
};
