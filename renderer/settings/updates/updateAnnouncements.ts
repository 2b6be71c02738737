import { releaseNotes01 } from './releaseNotes/releaseNotes01.ts';
import { releaseNotes02 } from './releaseNotes/releaseNotes02.ts';
import { releaseNotes03 } from './releaseNotes/releaseNotes03.ts';
import { releaseNotes04 } from './releaseNotes/releaseNotes04.ts';
import { releaseNotes05 } from './releaseNotes/releaseNotes05.ts';
import { releaseNotes06 } from './releaseNotes/releaseNotes06.ts';
import { releaseNotes07 } from './releaseNotes/releaseNotes07.ts';

export interface UpdateAnnouncementSection {
  heading: string;
  items: readonly string[];
}

export interface UpdateAnnouncement {
  /** Also the end of element ids. */
  id: string;
  /** Three numbers, or "待发布". */
  version: string;
  title: string;
  /** "YYYY-MM-DD HH:MM:SS", without a time zone. */
  publishedAt: string;
  summary: string;
  sections: readonly UpdateAnnouncementSection[];
}

/** What each release brought, the newest first. A new release adds its entry at the top. */
export const updateAnnouncements: readonly UpdateAnnouncement[] = [
  ...releaseNotes07,
  ...releaseNotes06,
  ...releaseNotes05,
  ...releaseNotes04,
  ...releaseNotes03,
  ...releaseNotes02,
  ...releaseNotes01,
];

export const getLatestUpdateAnnouncements = (): readonly UpdateAnnouncement[] => updateAnnouncements.slice(0, 3);
