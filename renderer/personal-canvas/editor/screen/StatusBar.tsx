import { fileNameFromPath } from '../../../works/fileNames.ts';
import { activeLayerOf } from '../activeLayerOf.ts';
import { useEditorState } from '../useEditor.ts';
import styles from './StatusBar.module.css';

export function StatusBar() {
  const { name, width, height } = useEditorState(({ document, props }) => {
    const layer = activeLayerOf(document);
    const measured = layer?.kind === 'text' || layer?.kind === 'image' ? layer : document;
    return {
      name: layer?.name ?? fileNameFromPath(props.source.imagePath, props.source.title || '未命名图片'),
      width: Math.round(measured.width),
      height: Math.round(measured.height),
    };
  });
  return (
    <footer aria-label="当前选中元素信息" className={styles.bar}>
      <span className={styles.name} title={name}>
        {name}
      </span>
      <span>
        {width} × {height}px
      </span>
    </footer>
  );
}
