import { createRequire } from 'node:module';
import { createKeychain, type Keychain } from './createKeychain.ts';

// On Linux only the Secret Service counts: the kernel's own key ring forgets everything at a restart.
const keyringOptions = { linux: { store: 'secret-service' } } as const;

/** Fails where the component is missing. */
export function loadKeyring() {
  const { AsyncEntry, Entry } = createRequire(import.meta.url)('@napi-rs/keyring') as typeof import('@napi-rs/keyring');
  return {
    openItem: (service: string, account: string) => new AsyncEntry(service, account, keyringOptions),
    openItemNow: (service: string, account: string) => new Entry(service, account, keyringOptions),
  };
}

/** The system's keychain, or null where it is missing or does not keep what it is given. */
export function loadKeychain(): Keychain | null {
  try {
    const { openItem, openItemNow } = loadKeyring();
    const probe = openItemNow('Lensmora', `probe.${process.pid}`);
    probe.setPassword('probe');
    const isKept = probe.getPassword() === 'probe';
    probe.deletePassword();
    return isKept ? createKeychain(openItem) : null;
  } catch {
    return null;
  }
}
