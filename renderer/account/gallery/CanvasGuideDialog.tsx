/*
 * Shows two fixed lists in a dialog: key combinations grouped under headings, and tips on working
 * with the canvas. It holds no state; the button and the dialog itself both report through the one
 * `onClose`, and whoever shows the guide takes it away.
 */
import { Button } from '../../ui/Button.tsx';
import { Dialog } from '../../ui/Dialog.tsx';
import styles from './CanvasGuideDialog.module.css';

/**
 * Text for reading only: nothing here binds a key, so a changed shortcut has to be changed here as
 * well. Titles serve as React keys and must differ, and so must the combinations within one group.
 */
const shortcuts = [
  {
    title: '选择与编辑',
    keys: [
      ['Ctrl + 左键', '追加或取消选择节点'],
      ['Ctrl + 拖动画布', '框选多个节点'],
      ['Alt + A', '全选节点'],
      ['Esc', '取消全部选择'],
      ['Delete', '删除选中节点'],
      ['方向键', '微移选中节点1px'],
      ['Shift + 方向键', '移动选中节点10px'],
    ],
  },
  {
    title: '复制与撤销',
    keys: [
      ['Ctrl + C', '复制节点及内部连线'],
      ['Ctrl + V', '粘贴节点'],
      ['Ctrl + Z', '撤销'],
      ['Ctrl + Shift + Z', '重做'],
    ],
  },
];
/**
 * Each sentence is its own React key, so no two may be alike.
 */
const tips = [
  '右键空白画布可添加节点或追加模板。',
  '右键选中节点可组合、复制、删除或修图。',
  '可从微信或文件管理器拖入图片，自动建立图片队列。',
  '从“运行范围”选择全部运行、从这里运行或仅运行变化节点。',
  '生成结果左上角勾选后，会作为下游节点输入。',
];

/** How the infinite canvas is used. */
export function CanvasGuideDialog({ onClose }: { onClose: () => void }) {
  return (
    <Dialog
      width="shortcuts"
      title="画布快捷键与操作"
      closeLabel="关闭操作指南"
      closesOutside
      onClose={onClose}
      buttons={
        <Button variant="primary" size="large" data-safe onClick={onClose}>
          知道了
        </Button>
      }
    >
      <div className={styles.sections}>
        {shortcuts.map(({ title, keys }) => (
          <section key={title}>
            <h3>{title}</h3>
            <dl className={styles.keys}>
              {keys.map(([key, meaning]) => (
                <div key={key}>
                  <dt>
                    <kbd>{key}</kbd>
                  </dt>
                  <dd className="muted">{meaning}</dd>
                </div>
              ))}
            </dl>
          </section>
        ))}
        <section className={styles.tips}>
          <h3>常用操作</h3>
          <ul>
            {tips.map((tip) => (
              <li key={tip}>{tip}</li>
            ))}
          </ul>
        </section>
      </div>
    </Dialog>
  );
}
