/*
 * Fills the stage with a notice while a project is being restored, or with a choice of templates
 * while the project has no nodes. With nodes on the stage it draws nothing.
 */
import { infiniteCanvasTemplates } from '../../../shared/infiniteCanvas/createInfiniteCanvasTemplate.ts';
import { Button } from '../../ui/Button.tsx';
import { EmptyState } from '../../ui/EmptyState.tsx';
import { isRestoringActiveProject } from '../project/isRestoringActiveProject.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import styles from './EmptyStage.module.css';

/**
 * Worked out once, when the module loads. A template with an `outputCount` of 0 gets no button.
 */
const filledTemplates = infiniteCanvasTemplates.filter(({ outputCount }) => outputCount > 0);

/** Stands on the stage while it has no nodes to show. */
export function EmptyStage() {
  const { templates } = useCanvas();
  const isRestoring = useCanvasState(isRestoringActiveProject);
  const isEmpty = useCanvasState((state) => state.project.workflowNodes.length === 0);
  // Asked before the number of nodes: a project that is still being restored may look empty, and
  // the templates would be offered too early.
  if (isRestoring) {
    return <EmptyState className={styles.notice} title="正在恢复无限画布项目" hint="正在打开上次使用的项目。" />;
  }
  if (!isEmpty) return null;
  return (
    <EmptyState
      className={styles.notice}
      title="选择一套电商图工作流"
      hint="从下面套用 5 / 9 / 11 张模板，或右键空白画布添加节点，自由搭建。"
    >
      {filledTemplates.map(({ id, name, description, outputCount }) => (
        <Button key={id} title={description} onClick={() => templates.applyCanvasTemplate(id)}>
          {name} {outputCount} 张
        </Button>
      ))}
    </EmptyState>
  );
}
