import type { EmbeddedView, ShellWindow, ViewPolicy } from '../../platform/index.ts';
import type { EmbeddedCheckoutBounds } from '../../shared/records/wallet.ts';
import { getAlipayCheckoutEnvironment, isAllowedAlipayCheckoutNavigation } from './alipayCheckoutUrl.ts';
import { normalizeAlipayEmbeddedCheckoutBounds } from './normalizeAlipayEmbeddedCheckoutBounds.ts';

interface CheckoutMountRequest {
  orderId: string;
  userId: string;
  bounds: EmbeddedCheckoutBounds;
  resolveCheckoutUrl: () => Promise<string>;
}

type CheckoutView = Pick<EmbeddedView, 'load' | 'setBounds' | 'close'>;
type CreateView = (window: ShellWindow, policy: ViewPolicy) => CheckoutView;

interface Checkout {
  readonly orderId: string;
  readonly userId: string;
  /** Null while its address is still being asked for. */
  view: CheckoutView | null;
}

/** Shows the payment provider's page over a rectangle of the main window; one order at a time. */
export class AlipayEmbeddedCheckoutController {
  readonly #getMainWindow: () => ShellWindow | null;
  readonly #createView: CreateView;
  readonly #backendUrl: string;
  /** Replaced or emptied, it tells an older `mount` still under way to end quietly. */
  #current: Checkout | null = null;

  constructor(getMainWindow: () => ShellWindow | null, createView: CreateView, backendUrl: string) {
    this.#getMainWindow = getMainWindow;
    this.#createView = createView;
    this.#backendUrl = backendUrl;
  }

  /** Shows the order's page; when it is on screen already, it only moves. */
  async mount({ orderId, userId, bounds, resolveCheckoutUrl }: CheckoutMountRequest): Promise<void> {
    const checkout: Checkout = { ...normalizeOwner(orderId, userId), view: null };
    const fitted = normalizeBounds(this.#requireWindow(), bounds);
    const shownView = this.#findView(checkout);
    if (shownView) return shownView.setBounds(fitted);

    this.close();
    this.#current = checkout;
    try {
      const url = await resolveCheckoutUrl().catch(() => {
        throw new Error('无法读取支付宝扫码付款页');
      });
      if (this.#current === checkout) await this.#show(checkout, url, bounds);
    } catch (error) {
      if (this.#current === checkout) this.close();
      throw error;
    }
  }

  async resize(orderId: string, userId: string, bounds: EmbeddedCheckoutBounds): Promise<void> {
    const view = this.#findView(normalizeOwner(orderId, userId));
    await view?.setBounds(normalizeBounds(this.#requireWindow(), bounds));
  }

  /** Without an order id, whatever is open or on its way. */
  close(orderId?: string): void {
    const checkout = this.#current;
    if (orderId !== undefined && normalizeOrderId(orderId) !== checkout?.orderId) return;
    this.#current = null;
    checkout?.view?.close().catch(() => undefined); // The window may be closing too.
  }

  async #show(checkout: Checkout, url: string, bounds: EmbeddedCheckoutBounds): Promise<void> {
    const environment = getAlipayCheckoutEnvironment(url);
    if (!environment) throw new Error('支付宝扫码付款地址无效或不受信任');
    const window = this.#requireWindow();
    const fitted = normalizeBounds(window, bounds);
    checkout.view = this.#createView(window, (target) => {
      if (!isAllowedAlipayCheckoutNavigation(target, environment)) return false;
      return environment === 'production' || this.#fetchSandboxPage(target);
    });
    try {
      await checkout.view.load(url, fitted);
    } catch {
      if (this.#current === checkout) throw new Error('支付宝扫码付款页加载失败');
    }
  }

  /**
   * The sandbox's name leads nowhere: the backend that sells through it answers in its place. A redirect could lead into
   * the seller's own network.
   */
  #fetchSandboxPage(url: string): Promise<Response> {
    const { pathname, search } = new URL(url);
    return fetch(this.#backendUrl + pathname + search, { redirect: 'error' });
  }

  #findView({ orderId, userId }: Omit<Checkout, 'view'>): CheckoutView | null {
    const isSame = this.#current?.orderId === orderId && this.#current.userId === userId;
    return isSame ? this.#current!.view : null;
  }

  #requireWindow(): ShellWindow {
    const window = this.#getMainWindow();
    if (!window || window.destroyed) throw new Error('Tovira主窗口当前不可用');
    return window;
  }
}

function normalizeBounds({ contentSize }: ShellWindow, bounds: unknown): EmbeddedCheckoutBounds {
  const fitted = normalizeAlipayEmbeddedCheckoutBounds(bounds, contentSize.width, contentSize.height);
  if (!fitted) throw new Error('支付宝扫码付款区域无效');
  return fitted;
}

function normalizeOwner(orderId: unknown, userId: unknown): { orderId: string; userId: string } {
  return { orderId: normalizeOrderId(orderId), userId: normalizeIdentifier(userId, '当前账号无效') };
}

function normalizeOrderId(value: unknown): string {
  return normalizeIdentifier(value, '支付宝订单 ID 无效');
}

function normalizeIdentifier(value: unknown, message: string): string {
  const text = typeof value === 'string' ? value.trim() : '';
  if (!text || text.length > 160) throw new Error(message);
  return text;
}
