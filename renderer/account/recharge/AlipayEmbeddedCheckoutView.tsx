import { useEffect, useRef, useState } from 'react';
import type { EmbeddedCheckoutBounds } from '../../../shared/records/wallet.ts';
import styles from './AlipayEmbeddedCheckoutView.module.css';
import { formatCountdown } from './checkoutState.ts';

/** Where an element lies in the window, or nothing while it has no size. */
export function measureEmbeddedCheckoutBounds(element: Element): EmbeddedCheckoutBounds | null {
  const { left, top, width, height } = element.getBoundingClientRect();
  const bounds = { x: Math.round(left), y: Math.round(top), width: Math.round(width), height: Math.round(height) };
  const isUsable = Object.values(bounds).every(Number.isFinite) && bounds.width >= 1 && bounds.height >= 1;
  return isUsable ? bounds : null;
}

interface AlipayEmbeddedCheckoutViewProps {
  orderId: string;
  active: boolean;
  expired: boolean;
  secondsRemaining: number;
}

/** Keeps the place over which the main process lays the payment page. */
export function AlipayEmbeddedCheckoutView({
  orderId,
  active,
  expired,
  secondsRemaining,
}: AlipayEmbeddedCheckoutViewProps) {
  const placeRef = useRef<HTMLDivElement>(null);
  const [hasFailed, setFailed] = useState(false);
  useEffect(() => {
    const place = placeRef.current;
    if (!active || !place) return;
    return followPlace(place, orderId, setFailed);
  }, [active, orderId]);
  if (expired) {
    return (
      <>
        <strong>支付宝付款二维码已过期</strong>
        <p>请关闭窗口后重新创建支付订单。</p>
      </>
    );
  }
  return (
    <>
      <div ref={placeRef} role="group" aria-label="支付宝扫码付款二维码" className={styles.place}>
        <strong>{hasFailed ? '暂时无法加载支付宝二维码' : '正在安全加载支付宝二维码…'}</strong>
        <small>{hasFailed ? '请稍后查询支付状态或重新创建订单。' : '付款页面由支付宝官方提供'}</small>
      </div>
      {secondsRemaining > 0 && <p>付款剩余 {formatCountdown(secondsRemaining)}</p>}
      <p>请使用支付宝扫码付款，支付结果以服务端状态为准</p>
    </>
  );
}

/** Shows the payment page over the place and moves it along, until the returned function is called. */
function followPlace(place: Element, orderId: string, setFailed: (hasFailed: boolean) => void): () => void {
  const bridge = window.lensmora;
  let frame = 0;
  let isEnded = false;
  let isShown = false;
  let isShowing = false;
  const fail = (): void => {
    if (!isEnded) setFailed(true);
  };
  const resize = (): void => {
    const bounds = measureEmbeddedCheckoutBounds(place);
    if (bounds) bridge.resizeAlipayEmbeddedCheckout(orderId, bounds).catch(fail);
  };
  const show = async (bounds: EmbeddedCheckoutBounds): Promise<void> => {
    isShowing = true;
    try {
      await bridge.showAlipayEmbeddedCheckout(orderId, bounds);
      if (isEnded) return void bridge.closeAlipayEmbeddedCheckout(orderId).catch(() => undefined);
      isShown = true;
      setFailed(false);
      resize(); // the place may have moved while the page was loading
    } catch {
      fail();
    } finally {
      isShowing = false;
    }
  };
  const measure = (): void => {
    frame = 0;
    const bounds = measureEmbeddedCheckoutBounds(place);
    if (isEnded || !bounds) return;
    if (isShown) resize();
    else if (place.closest('[inert]')) schedule(); // the page would lie over a question
    else if (!isShowing) void show(bounds);
  };
  const schedule = (): void => {
    if (!isEnded) frame ||= requestAnimationFrame(measure);
  };
  const sizes = new ResizeObserver(schedule);
  sizes.observe(place);
  // The dialog stays in the middle of the window: as it grows, the place moves.
  const dialog = place.closest('[role=dialog]');
  if (dialog) sizes.observe(dialog);
  window.addEventListener('resize', schedule);
  window.addEventListener('scroll', schedule, true);
  setFailed(false);
  schedule();
  return () => {
    isEnded = true;
    cancelAnimationFrame(frame);
    sizes.disconnect();
    window.removeEventListener('resize', schedule);
    window.removeEventListener('scroll', schedule, true);
    bridge.closeAlipayEmbeddedCheckout(orderId).catch(() => undefined);
  };
}
