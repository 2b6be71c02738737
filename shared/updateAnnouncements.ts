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
export const updateAnnouncements: readonly UpdateAnnouncement[] = [];

export const getLatestUpdateAnnouncements = (): readonly UpdateAnnouncement[] => updateAnnouncements.slice(0, 3);
