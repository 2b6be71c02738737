/*
 * Shows a heading, a short text and a list of feature cards that tilt under the pointer. Each move
 * measures the card and writes two angles and a glow position to it as CSS custom properties;
 * leaving it writes level, centred values back. All of this bypasses React state, so moving the
 * pointer renders nothing again.
 */
import { Blend, type LucideIcon, SlidersHorizontal, WandSparkles } from 'lucide-react';
import type { PointerEvent } from 'react';
import { clamp } from '../../../shared/clamp.ts';
import styles from './StudioShowcase.module.css';

const features: { icon: LucideIcon; title: string; text: string }[] = [
  { icon: WandSparkles, title: 'AI Enhance', text: 'Smart image enhancement' },
  { icon: SlidersHorizontal, title: 'Pro Tools', text: 'Advanced editing features' },
  { icon: Blend, title: 'Creative Filters', text: 'Unique styles and effects' },
];

/**
 * The four values are told apart by their order alone: both angles first, then both glow offsets,
 * with their units included.
 */
function setTilt(card: HTMLElement, [tiltX, tiltY, glowX, glowY]: string[]) {
  const values = { '--tilt-x': tiltX, '--tilt-y': tiltY, '--glow-x': glowX, '--glow-y': glowY };
  for (const [name, value] of Object.entries(values)) card.style.setProperty(name, value ?? null);
}

function lean({ currentTarget: card, clientX, clientY }: PointerEvent<HTMLElement>) {
  const box = card.getBoundingClientRect();
  const x = clientX - box.left;
  const y = clientY - box.top;
  // The pointer's height tips the card around its horizontal axis: on a box 200 px high, y = 0
  // gives 4 degrees, y = 100 gives 0 and y = 200 gives -4. The clamp holds that range for a
  // pointer outside the measured box.
  const tiltX = clamp(-(y / box.height - 0.5) * 8, -4, 4);
  const tiltY = clamp((x / box.width - 0.5) * 10, -5, 5);
  setTilt(card, [`${tiltX}deg`, `${tiltY}deg`, `${x}px`, `${y}px`]);
}

/** The picture beside the sign-in form. */
export function StudioShowcase() {
  return (
    <section className={styles.showcase}>
      <p className={styles.heading}>
        Create
        <br />
        Stunning Photos
        <br />
        Effortlessly
      </p>
      <p className={styles.text}>
        Professional-grade editing tools
        <br />
        for every creator.
      </p>
      <ul className={styles.features} aria-label="Tovira功能特色">
        {features.map(({ icon: Icon, title, text }) => (
          <li
            key={title}
            className={styles.feature}
            onPointerMove={lean}
            onPointerLeave={({ currentTarget }) => setTilt(currentTarget, ['0deg', '0deg', '50%', '50%'])}
          >
            <Icon size={16} aria-hidden />
            <strong>{title}</strong>
            <span>{text}</span>
          </li>
        ))}
      </ul>
    </section>
  );
}
