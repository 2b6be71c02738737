/*
 * Passes requests about wallet, payments and feedback on to the billing service and the backend
 * client, and puts a payment page on screen. Most handlers only forward their arguments. An Alipay
 * checkout either opens through the system, once its address is checked, or is mounted in the main
 * window, where show, resize and close accept that window's page alone. Feedback gets the app
 * version and user agent added last, so values of the same name from the page are replaced.
 */
import type { ShellWindow } from '../../platform/index.ts';
import type { AlipayEmbeddedCheckoutController } from '../billing/AlipayEmbeddedCheckoutController.ts';
import { isAllowedAlipayCheckoutUrl, requireEmbeddedAlipayCheckoutUrl } from '../billing/alipayCheckoutUrl.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import type { BillingService } from '../billing/BillingService.ts';
import { type IpcHandlers, requireSignedIn } from './IpcHandlers.ts';

interface CommerceDependencies {
  backendClient: BackendClient;
  billingService: BillingService;
  checkout: AlipayEmbeddedCheckoutController;
  /**
   * A function, because the main window can be missing or another one by the time a request
   * arrives; it is asked anew each time.
   */
  getMainWindow: () => ShellWindow | null;
  openWithSystem(address: string): Promise<void>;
  appVersion: string;
  /** "Tovira/1.2.3 (win32; Chrome 143.0.7499.40)", sent with feedback. */
  getUserAgent(): Promise<string>;
}

/** Nobody but the main window's page may place a payment page over it. */
export function requireMainRendererSender(sender: ShellWindow, mainWindow: ShellWindow | null): void {
  // Without a main window the second argument is null, which no sender equals, so the request is
  // refused then too.
  if (sender !== mainWindow) throw new Error('付款窗口请求来源无效');
}

/** Wallet, payments, model catalogues and feedback: what passes between the page and the vendor's backend. */
export function createCommerceHandlers(
  dependencies: CommerceDependencies,
): IpcHandlers<'billing' | 'payments' | 'models' | 'feedback'> {
  const { backendClient, billingService, checkout, getMainWindow, appVersion } = dependencies;
  return {
    'billing:get-wallet': () => billingService.getWalletSummary(),
    'billing:list-transactions': (_context, limit) => billingService.listWalletTransactions(limit),
    'billing:list-transaction-page': (_context, query) => billingService.listWalletTransactionPage(query),
    'billing:list-daily-usage-transactions': (_context, day) => billingService.listDailyUsageTransactions(day),
    'billing:get-usage-analytics': (_context, days) => billingService.getUsageAnalytics(days),

    'payments:get-config': () => billingService.getPaymentConfig(),
    'payments:create-order': (_context, channel, planId, idempotencyKey) =>
      billingService.createPaymentOrder(channel, planId, idempotencyKey),
    'payments:get-checkout': (_context, orderId) => billingService.getPaymentCheckout(orderId),
    'payments:refresh-order': (_context, orderId) => billingService.refreshPaymentOrder(orderId),
    'payments:get-order': (_context, orderId) => billingService.getPaymentOrder(orderId),
    'payments:list-orders': (_context, limit) => billingService.listPaymentOrders(limit),
    'payments:confirm-mock': (_context, orderId) => billingService.confirmMockPayment(orderId),
    'payments:open-alipay-checkout': async (context, url) => {
      // The service is not asked for anything here, so the login has to be checked by hand before
      // the address is opened.
      requireSignedIn(context);
      // The address comes from the page and would be given to the system to open, so it must pass
      // the check first.
      if (!isAllowedAlipayCheckoutUrl(url)) throw new Error('支付宝付款地址无效或不受信任');
      await dependencies.openWithSystem(url);
    },
    'payments:show-alipay-embedded-checkout': async (context, orderId, bounds) => {
      // The sender is checked before anything else, so a request from another window reaches
      // neither the billing service nor the mounted page.
      requireMainRendererSender(context.sender, getMainWindow());
      // Read now, so that a missing login fails before anything is mounted and the checkout
      // belongs to the user who asked.
      const { userId } = context;
      // Given to the controller as a function, so the checkout is fetched when the controller
      // calls for it, and afresh each time. The address is checked together with the order id,
      // which ties it to this order.
      const resolveCheckoutUrl = async (): Promise<string> =>
        requireEmbeddedAlipayCheckoutUrl(await billingService.getPaymentCheckout(orderId), orderId);
      await checkout.mount({ orderId, userId, bounds, resolveCheckoutUrl });
    },
    'payments:resize-alipay-embedded-checkout': async (context, orderId, bounds) => {
      requireMainRendererSender(context.sender, getMainWindow());
      // The user id goes along with the order id, so the controller can tell whose checkout is
      // meant. Reading it also makes a resize fail after a sign-out.
      await checkout.resize(orderId, context.userId, bounds);
    },
    'payments:close-alipay-embedded-checkout': ({ sender }, orderId) => {
      requireMainRendererSender(sender, getMainWindow());
      // Closing reads no user id, unlike showing and resizing, so a payment page can still be
      // taken down after the user has signed out.
      checkout.close(orderId);
    },

    'models:list-images': () => backendClient.listManagedImageModels(),
    'models:list-domestic-images': () => backendClient.listDomesticImageModels(),
    'models:quote-domestic-image': (_context, request) => backendClient.quoteDomesticImageJob(request),
    'models:list-videos': () => backendClient.listManagedVideoModels(),
    'models:quote-video': (_context, request) => backendClient.quoteManagedVideoJob(request),

    'feedback:submit': async (_context, feedback) =>
      backendClient.submitFeedback({ ...feedback, appVersion, userAgent: await dependencies.getUserAgent() }),
  };
}
