/** The editor answers by calling the `complete` of the event's detail, once, with whether all is saved. */
export const personalCanvasSaveBeforeNavigationEvent = 'lensmora:personal-canvas-save-before-navigation';
const savePatience = 120_000;

/** Asks the open retouch editor to save. False when it fails or does not answer. */
export function requestPersonalCanvasSaveBeforeNavigation(): Promise<boolean> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(false), savePatience);
    const complete = (isSaved: boolean): void => {
      clearTimeout(timer);
      resolve(isSaved);
    };
    window.dispatchEvent(new CustomEvent(personalCanvasSaveBeforeNavigationEvent, { detail: { complete } }));
  });
}
