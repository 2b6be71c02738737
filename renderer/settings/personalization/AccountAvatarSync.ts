import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import type { AccountAvatarProfile, SessionSummary } from '../../../shared/records/account.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import type { PersonalizationPreferences } from './PersonalizationPreferences.ts';
import { avatarStorageKey, loadPersonalizationPreferences } from './personalizationStore.ts';

export type AvatarSyncPhase = 'loading' | 'saving' | 'synced' | 'local' | 'error';

export interface AvatarSyncState {
  phase: AvatarSyncPhase;
  message: string;
}

export type AvatarChoice = Partial<Pick<PersonalizationPreferences, 'avatar' | 'avatarImage'>>;

const readInterval = 60_000;
/** A focus and a change of visibility come together. */
const shortestPause = 1500;

type AvatarBridge = Pick<LensmoraApi, 'getAccountAvatar' | 'updateAccountAvatar'>;
type Owner = Pick<SessionSummary, 'userId' | 'accountId'>;

export const loadingState: AvatarSyncState = { phase: 'loading', message: '正在同步账号头像…' };
export const signedOutState: AvatarSyncState = { phase: 'local', message: '登录后可同步头像。' };

/**
 * Keeps the avatar of one signed-in user in step with the account. What the server confirms is shown;
 * a choice that it has not confirmed waits for another try. `stop` ends it for good: answers that are
 * still on their way change nothing, so that the next user starts afresh.
 */
export class AccountAvatarSync {
  readonly #bridge: AvatarBridge;
  readonly #owner: Owner;
  readonly #storeAvatar: (choice: AvatarChoice) => void;
  readonly #onState: (state: AvatarSyncState) => void;
  readonly #stopping = new AbortController();
  /** Raised whenever the answers that are on their way have become outdated. */
  #generation = 0;
  #unconfirmedChoice: AvatarChoice | null = null;
  #appliedRevision = -1;
  #isSaving = false;
  #isReading = false;
  #lastReadAt = -Infinity;

  constructor(
    bridge: AvatarBridge,
    owner: Owner,
    storeAvatar: (choice: AvatarChoice) => void,
    onState: (state: AvatarSyncState) => void,
  ) {
    this.#bridge = bridge;
    this.#owner = owner;
    this.#storeAvatar = storeAvatar;
    this.#onState = onState;
  }

  start(): void {
    const { signal } = this.#stopping;
    const read = () => void this.#read();
    const timer = setInterval(read, readInterval);
    signal.addEventListener('abort', () => clearInterval(timer));
    window.addEventListener('focus', read, { signal });
    document.addEventListener('visibilitychange', read, { signal });
    window.addEventListener('storage', ({ key }) => this.#noticeOtherPage(key), { signal });
    this.#onState(loadingState);
    read();
  }

  stop(): void {
    this.#stopping.abort();
    this.#generation += 1;
  }

  /** Sends a choice to the account; without one the choice that still waits, or what this computer shows. */
  async save(choice: AvatarChoice = {}): Promise<void> {
    if (this.#isSaving) return;
    this.#isSaving = true;
    const generation = ++this.#generation;
    const isCurrent = () => generation === this.#generation;
    if (Object.keys(choice).length > 0) this.#unconfirmedChoice = choice;
    this.#onState({ phase: 'saving', message: '正在同步头像…' });
    try {
      await this.#send(isCurrent);
    } catch (error) {
      if (isCurrent()) await this.#showServerAvatar(isCurrent);
      if (isCurrent()) this.#onState({ phase: 'error', message: errorMessage(error, '头像同步失败，请重试。') });
    } finally {
      this.#isSaving = false;
    }
  }

  async #send(isCurrent: () => boolean): Promise<void> {
    const { userId } = this.#owner;
    const { avatar, avatarImage } = { ...this.#loadStored(), ...this.#unconfirmedChoice };
    const { revision } = this.#checkOwner(await this.#bridge.getAccountAvatar(userId));
    if (!isCurrent()) return;
    const profile = await this.#bridge.updateAccountAvatar({
      userId,
      preset: avatar,
      expectedRevision: revision,
      ...(avatar === 'custom' && { imageDataUrl: avatarImage }),
    });
    if (!isCurrent()) return;
    this.#checkOwner(profile);
    this.#unconfirmedChoice = null;
    this.#apply(profile, true);
  }

  async #showServerAvatar(isCurrent: () => boolean): Promise<void> {
    const profile = await this.#bridge.getAccountAvatar(this.#owner.userId).catch(() => null);
    if (profile?.userId === this.#owner.userId && isCurrent()) this.#apply(profile);
  }

  async #read(): Promise<void> {
    const now = performance.now();
    if (document.hidden || this.#isReading || this.#isSaving || now - this.#lastReadAt < shortestPause) return;
    this.#isReading = true;
    this.#lastReadAt = now;
    const generation = this.#generation;
    try {
      const profile = await this.#bridge.getAccountAvatar(this.#owner.userId);
      if (generation === this.#generation) this.#apply(this.#checkOwner(profile));
    } catch {
      const message = '头像同步暂不可用，已保留此设备上的头像。可点击“同步到账号”重试。';
      if (generation === this.#generation) this.#onState({ phase: 'error', message });
    } finally {
      this.#isReading = false;
    }
  }

  #apply(profile: AccountAvatarProfile, isChosenHere = false): void {
    if (profile.revision < this.#appliedRevision) return;
    this.#appliedRevision = profile.revision;
    // An account that never had an avatar says nothing against the one of this computer.
    if (profile.revision === 0 && !isChosenHere && this.#loadStored().avatar !== 'robot') {
      const message = '此头像尚未同步，点击“同步到账号”后可在其他设备使用。';
      this.#onState({ phase: 'local', message });
      return;
    }
    const isCustom = profile.preset === 'custom';
    this.#storeAvatar({ avatar: profile.preset, avatarImage: (isCustom && profile.imageDataUrl) || '' });
    this.#onState(
      this.#unconfirmedChoice && !this.#isSaving
        ? { phase: 'error', message: '上次选择的头像尚未同步，点击“同步到账号”重试。' }
        : { phase: 'synced', message: '头像已同步到账号 · 当前界面已更新' },
    );
  }

  /** Another page has written the avatar: what is on its way is older, and the next read need not wait. */
  #noticeOtherPage(key: string | null): void {
    if (key !== null && key !== avatarStorageKey(this.#owner.accountId)) return;
    if (!this.#isSaving) this.#generation += 1;
    this.#lastReadAt = -Infinity;
  }

  #loadStored(): PersonalizationPreferences {
    return loadPersonalizationPreferences(this.#owner.accountId);
  }

  #checkOwner(profile: AccountAvatarProfile): AccountAvatarProfile {
    if (profile.userId !== this.#owner.userId) throw new Error('账号已切换，请在当前账号重试。');
    return profile;
  }
}
