/*
 * Shows what is selected, by name and size in document pixels, and warns of layers whose picture
 * is missing; both are worked out from the editor's state, so the bar holds none itself.
 */
import { ImageOff } from 'lucide-react';
import { fileNameFromPath } from '../../../../shared/fileNames.ts';
import { activeLayerOf } from '../activeLayerOf.ts';
import { listMissingLayers } from '../listMissingLayers.ts';
import { useEditorState } from '../useEditor.ts';
import styles from './StatusBar.module.css';

export function StatusBar() {
  const { name, width, height } = useEditorState(({ document, props }) => {
    const layer = activeLayerOf(document);
    // Text and image layers have a box of their own. For another kind of layer, or with none
    // active, the size is the document's, though the name may still be the layer's.
    const measured = layer?.kind === 'text' || layer?.kind === 'image' ? layer : document;
    return {
      name: layer?.name ?? fileNameFromPath(props.source.imagePath, props.source.title || '未命名图片'),
      width: Math.round(measured.width),
      height: Math.round(measured.height),
    };
  });
  // With nothing missing the joined text is empty, which leaves the warning out.
  const missing = useEditorState((state) =>
    listMissingLayers(state)
      .map((layer) => layer.name)
      .join('、'),
  );
  return (
    <footer aria-label="当前选中元素信息" className={styles.bar}>
      <span className={styles.name} title={name}>
        {name}
      </span>
      <span>
        {width} × {height}px
      </span>
      {missing && (
        <>
          <ImageOff size={14} className="danger" aria-hidden />
          <span className={styles.name} title={`${missing}：保存不会丢掉它。文件恢复后会自动显示。`}>
            缺少图片：{missing}
          </span>
        </>
      )}
    </footer>
  );
}
