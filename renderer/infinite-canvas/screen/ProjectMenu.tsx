/*
 * Lists the saved projects in a menu and lets the user create, open, rename, copy and delete them.
 * Which project is being renamed, and the text typed so far, lie in the canvas store: a row's
 * pencil writes both, the list then shows a form in place of that row, and saving or cancelling
 * goes through the store again. Undo and redo appear only in the row of the open project.
 */
import { Check, ChevronDown, Copy, FilePlus2, Pencil, Redo2, Trash2, Undo2, X } from 'lucide-react';
import type { CanvasProjectSummary } from '../../../shared/records/canvas.ts';
import { formatLocalTime } from '../../utils/formatLocalTime.ts';
import { Button } from '../../ui/Button.tsx';
import { classNames } from '../../ui/classNames.ts';
import { DisclosureMenu } from '../../ui/DisclosureMenu.tsx';
import { Field } from '../../ui/Field.tsx';
import { IconButton } from '../../ui/IconButton.tsx';
import { useEscape } from '../../ui/useEscape.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import menuStyles from './menus.module.css';
import styles from './ProjectMenu.module.css';

/**
 * One `renamingProjectId` serves the whole list, so at most one project is shown as a form, given
 * that ids are unique. Starting to rename another one replaces both the id and the draft.
 */
export function ProjectMenu() {
  const { projects: operations } = useCanvas();
  // A new project has to wait for a run transition as well as for `busy`; the buttons in the rows
  // look at `busy` alone.
  const { projects, renamingProjectId, isDisabled } = useCanvasState((state) => ({
    projects: state.projects,
    renamingProjectId: state.renamingProjectId,
    isDisabled: state.busy || state.runTransitionActive,
  }));
  return (
    <DisclosureMenu
      summary={
        <>
          项目
          <ChevronDown size={14} aria-hidden />
        </>
      }
    >
      <div className={styles.panel}>
        <Button
          variant="plain"
          icon={FilePlus2}
          data-closes-menu
          className={menuStyles.entry}
          disabled={isDisabled}
          onClick={operations.newInfiniteCanvasProject}
        >
          新建项目
        </Button>
        {projects.length === 0 ? (
          <p className={classNames('faint', styles.none)}>暂无已保存项目</p>
        ) : (
          <ul className={styles.list}>
            {projects.map((project) => (
              <li key={project.id}>
                {project.id === renamingProjectId ? <RenameForm project={project} /> : <ProjectRow project={project} />}
              </li>
            ))}
          </ul>
        )}
      </div>
    </DisclosureMenu>
  );
}

/**
 * The name is itself the button that opens the project, and like the entry for a new project it
 * carries `data-closes-menu`; the icon buttons beside it don't. The pencil copies the title into
 * `titleDraft` together with the id, so the form opens with the present name instead of an empty
 * field. It isn't disabled while busy, since it only changes what the menu shows; saving the name
 * is held back in `RenameForm`.
 */
function ProjectRow({ project }: { project: CanvasProjectSummary }) {
  const { store, projects } = useCanvas();
  const { id, title, updatedAt } = project;
  // Compares the row with the project now on the canvas, so the mark moves to another row as soon
  // as `state.project` is replaced.
  const { isOpen, busy } = useCanvasState((state) => ({ isOpen: state.project.id === id, busy: state.busy }));
  return (
    <div className={classNames(styles.row, isOpen && styles.open)}>
      <button
        type="button"
        aria-current={isOpen || undefined}
        data-closes-menu
        className={styles.name}
        disabled={busy}
        onClick={() => void projects.openInfiniteCanvasProject(id)}
      >
        <strong title={title} className="one-line">
          {title}
        </strong>
        <small className="one-line">{formatLocalTime(updatedAt)}</small>
      </button>
      <div className={styles.actions}>
        {isOpen && <HistoryButtons />}
        <IconButton
          icon={Pencil}
          label="重命名项目"
          size="small"
          onClick={() => store.set({ renamingProjectId: id, titleDraft: title })}
        />
        <IconButton
          icon={Copy}
          label="复制项目"
          size="small"
          disabled={busy}
          onClick={() => void projects.duplicateInfiniteCanvasProject(id)}
        />
        <IconButton
          icon={Trash2}
          label="删除项目"
          size="small"
          isDanger
          disabled={busy}
          onClick={() => projects.confirmDeleteInfiniteCanvasProject(id)}
        />
      </div>
    </div>
  );
}

/**
 * The stacks belong to the project on the canvas, which is why `ProjectRow` mounts these buttons
 * only where `isOpen` holds. An empty stack disables its button.
 */
function HistoryButtons() {
  const { editing } = useCanvas();
  const { canUndo, canRedo } = useCanvasState(({ undoStack, redoStack }) => ({
    canUndo: undoStack.length > 0,
    canRedo: redoStack.length > 0,
  }));
  return (
    <>
      <IconButton icon={Undo2} label="撤销" size="small" disabled={!canUndo} onClick={editing.undoCanvasChange} />
      <IconButton icon={Redo2} label="重做" size="small" disabled={!canRedo} onClick={editing.redoCanvasChange} />
    </>
  );
}

/**
 * The text lives in the store, not in the form: each key press writes `titleDraft`, and the rename
 * call is given only the id. `title` stays the saved name and is used for the label alone.
 */
function RenameForm({ project: { id, title } }: { project: CanvasProjectSummary }) {
  const { store, projects } = useCanvas();
  const { titleDraft, busy } = useCanvasState((state) => ({ titleDraft: state.titleDraft, busy: state.busy }));
  // Shared by Escape and the X button. Both values are cleared together, so that no draft outlives
  // its form.
  const cancel = (): void => store.set({ renamingProjectId: null, titleDraft: '' });
  useEscape(cancel);
  return (
    <form
      className={styles.row}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // The submit button is disabled while busy too; the check here also covers a submit event
        // that comes about in another way.
        if (!busy) void projects.renameInfiniteCanvasProject(id);
      }}
    >
      <Field
        ref={(field) => field?.focus()}
        aria-label={`重命名${title}`}
        maxLength={80}
        value={titleDraft}
        className={styles.field}
        onChange={(event) => store.set({ titleDraft: event.target.value })}
      />
      <IconButton type="submit" icon={Check} label="保存名称" size="small" disabled={busy} />
      <IconButton icon={X} label="取消重命名" size="small" onClick={cancel} />
    </form>
  );
}
