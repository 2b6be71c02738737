import { useEffect, useRef } from 'react';
import { useEditor } from '../useEditor.ts';
import styles from './Artboard.module.css';

/** What the proxy below it leaves out, once the picture is enlarged. */
export function PictureDetail({ isOriginal = false, isHidden = false }: { isOriginal?: boolean; isHidden?: boolean }) {
  const { artboard } = useEditor();
  const rootRef = useRef<HTMLDivElement>(null);
  useEffect(() => artboard.showDetail(rootRef.current!, isOriginal), [artboard, isOriginal]);
  return <div ref={rootRef} className={styles.detail} style={{ visibility: isHidden ? 'hidden' : 'visible' }} />;
}
