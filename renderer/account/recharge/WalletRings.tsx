/*
 * Draws two concentric rings with a caption, the outer one for all points and the inner one for
 * the monthly points. The caller makes the ratios with progressFraction; describeRing turns each
 * ratio and its granted total into a figure and a label, and Ring draws the arc. The drawing and
 * the visible caption are hidden from screen readers, which get the label of the figure and the
 * visually hidden sentences instead.
 */
import { clamp } from '../../../shared/clamp.ts';
import { formatCredits } from '../../../shared/creditPricing.ts';
import { formatBalance } from '../../page/walletPoints.ts';
import styles from './WalletRings.module.css';

/** None without a total to measure by. */
export function progressFraction(value: number, total: number | null | undefined): number | null {
  // 30 of 120 gives 0.25, and 150 of 100 is held at 1 so that the arc can't run past the full
  // circle.
  return total && total > 0 ? clamp(value / total, 0, 1) : null;
}

interface WalletRingsProps {
  outerRatio: number | null;
  innerRatio: number | null;
  availablePoints: number | null;
  totalGrantedPoints: number | undefined;
  availableMonthlyPoints: number | null;
  monthlyGrantedPoints: number | undefined;
}

/** How much is left of everything ever granted, and of the monthly cards. */
export function WalletRings(props: WalletRingsProps) {
  const total = describeRing(props.outerRatio, props.totalGrantedPoints, '总积分', '暂无积分获得记录');
  const monthly = describeRing(props.innerRatio, props.monthlyGrantedPoints, '月卡积分', '暂无月卡购买记录');
  const granted = (points: number | undefined): string => (points === undefined ? '暂无数据' : formatCredits(points));
  return (
    <figure aria-label={`${total.label}；${monthly.label}`} className={styles.rings}>
      <svg viewBox="0 0 128 128" aria-hidden>
        <Ring radius={54} ratio={props.outerRatio} className={styles.outer} />
        <Ring radius={41} ratio={props.innerRatio} className={styles.inner} />
      </svg>
      <figcaption aria-hidden>
        <strong>{total.figure}</strong>
        <span className="muted">总积分剩余</span>
        <span className="muted">月卡 {monthly.figure}</span>
      </figcaption>
      <span className="visually-hidden">
        {`总积分可用 ${formatBalance(props.availablePoints)}，累计获得 ${granted(props.totalGrantedPoints)}； `}
        {`月卡积分可用 ${formatBalance(props.availableMonthlyPoints)}，累计获得 ${granted(props.monthlyGrantedPoints)}。`}
      </span>
    </figure>
  );
}

function describeRing(ratio: number | null, granted: number | undefined, name: string, none: string) {
  // A missing total is not the same as a total of 0: the first shows a dash, the second says that
  // nothing was granted yet.
  if (granted === undefined) return { figure: '—', label: `${name}比例将在服务端钱包汇总升级后显示` };
  if (granted <= 0) return { figure: '暂无', label: none };
  // Rounded to whole percents, so a ratio of 0.004 reads 0% while Ring still draws a sliver for
  // it.
  const percentage = `${Math.round((ratio ?? 0) * 100)}%`;
  return { figure: percentage, label: `${name}剩余 ${percentage}` };
}

function Ring({ radius, ratio, className }: { radius: number; ratio: number | null; className: string | undefined }) {
  // `pathLength` makes each circumference count as 100 whatever the radius, so a ratio of 0.25 is
  // the dash `25 100` on both rings. A circle's stroke begins at three o'clock; the rotation moves
  // the start to the top.
  const shape = { cx: 64, cy: 64, r: radius, pathLength: 100 };
  return (
    <g className={className}>
      <circle {...shape} className={styles.track} />
      {Boolean(ratio) && <circle {...shape} strokeDasharray={`${ratio! * 100} 100`} transform="rotate(-90 64 64)" />}
    </g>
  );
}
