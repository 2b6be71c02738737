/*
 * Splits each change in two: look fields go to updateLook, avatar fields to the AccountAvatarSync
 * that the effect creates for the signed-in user. The sync hands choices back through storeAvatar
 * and reports its state, from which the message and flags are derived. Without a session no sync
 * exists, and avatar fields are passed over.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { SessionSummary } from '../../../shared/records/account.ts';
import {
  AccountAvatarSync,
  type AvatarChoice,
  type AvatarSyncState,
  loadingState,
  signedOutState,
} from './AccountAvatarSync.ts';
import { defaultPersonalizationPreferences, type PersonalizationPreferences } from './PersonalizationPreferences.ts';
import type { PersonalizationBinding } from './usePersonalizationPreferences.ts';

/**
 * The appearance settings as a signed-in user changes them: the avatar goes to the account first,
 * everything else is kept on this computer at once.
 */
export function useAccountAvatarSync(
  session: SessionSummary | null,
  { preferences, update: updateLook }: PersonalizationBinding,
  bridge = window.lensmora,
) {
  const [state, setState] = useState<AvatarSyncState & { userId?: string }>(loadingState);
  const syncRef = useRef<AccountAvatarSync>(null);
  const { userId, accountId } = session ?? {};
  // Lets a long-lived sync call the latest updateLook, without the effect restarting whenever that
  // function changes.
  const storeAvatar = useEffectEvent((choice: AvatarChoice) => updateLook(choice));

  useEffect(() => {
    if (!userId || !accountId) return;
    const sync = new AccountAvatarSync(
      bridge,
      { userId, accountId },
      (choice) => storeAvatar(choice),
      (next) => setState({ ...next, userId }),
    );
    syncRef.current = sync;
    sync.start();
    return () => {
      sync.stop();
      // From here until another sync starts, saves find null and do nothing.
      syncRef.current = null;
    };
  }, [bridge, userId, accountId]);

  const update = (patch: Partial<PersonalizationPreferences>) => {
    const { avatar, avatarImage, ...look } = patch;
    if (Object.keys(look).length > 0) updateLook(look);
    if (avatar === undefined && avatarImage === undefined) return;
    // A patch with just a picture takes the current avatar choice along; one without a picture
    // leaves avatarImage out instead of sending undefined.
    void syncRef.current?.save({
      avatar: avatar ?? preferences.avatar,
      ...(avatarImage !== undefined && { avatarImage }),
    });
  };
  // State is tagged with the user it was reported for, so after a switch of user the old message
  // gives way to loading.
  const shown = !session ? signedOutState : state.userId === userId ? state : loadingState;
  return {
    update,
    reset: () => update(defaultPersonalizationPreferences),
    /** Sends the choice that the account has not confirmed, or else the avatar of this computer. */
    sync: () => void syncRef.current?.save(),
    message: shown.message,
    syncing: shown.phase === 'saving' || shown.phase === 'loading',
    needsSync: shown.phase === 'local' || shown.phase === 'error',
  };
}
