import { Reply } from '../http/Reply.ts';
import type { Routes } from '../http/routes.ts';
import type { Services } from '../createServices.ts';

const style = `body { display: grid; place-content: center; height: 100vh; margin: 0; gap: 8px; text-align: center;
  font: 14px/1.6 system-ui, sans-serif; color: #333; background: #fff; } strong { font-size: 26px; color: #1677ff; }`;

/**
 * The payment page of the pretended provider. Its address names a host that doesn't exist; the app asks here for the
 * same path instead.
 */
export const checkoutPageRoutes = ({ payments }: Services): Routes => ({
  'GET /gateway': ({ query }) => {
    const { amountCents } = payments.getForProvider(query.get('order') ?? '');
    const page = `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>支付宝沙箱</title><style>${style}</style>
      <span>支付宝沙箱付款</span><strong>¥${(amountCents / 100).toFixed(2)}</strong><span>模拟付款中，稍后自动到账</span></html>`;
    return Reply.html(page, 200, { 'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'" });
  },
});
