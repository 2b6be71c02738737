/*
 * Renders an old project off screen and copies the picture to the canvas on the page. That canvas
 * is also what both actions encode as PNG, so they refuse to run until the current project has
 * been drawn on it. Rendering and actions report their failures in the same place, and one running
 * state locks both buttons.
 */
import { ArrowLeft, Brush, Download } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import { Button } from '../../ui/Button.tsx';
import styles from './LegacyPersonalCanvasViewer.module.css';
import { renderLegacyProject } from './renderLegacyProject.ts';

interface LegacyPersonalCanvasViewerProps {
  project: CanvasProject;
  onBack: () => void;
  /** Both get the rendered project as PNG. */
  onFlatten: (picture: Blob) => Promise<void>;
  onExport: (picture: Blob) => Promise<void>;
}

/** Shows a project of the older, free canvas, which can't be edited any more. */
export function LegacyPersonalCanvasViewer({ project, onBack, onFlatten, onExport }: LegacyPersonalCanvasViewerProps) {
  const stageRef = useRef<HTMLCanvasElement>(null);
  // Holds the project itself and not a flag: once the prop changes the two differ, so the picture
  // of the previous project can't be exported as the new one's.
  const [drawnProject, setDrawnProject] = useState<CanvasProject | null>(null);
  const [error, setError] = useState('');
  const [running, setRunning] = useState<'flatten' | 'export' | null>(null);

  useEffect(() => {
    let isCurrent = true;
    const render = async (): Promise<void> => {
      try {
        const picture = await renderLegacyProject(project);
        const stage = stageRef.current;
        // A slow render may end after the project has changed or the viewer has closed; its
        // picture must not replace a newer one.
        if (!isCurrent || !stage) return;
        // Setting the size clears a canvas, so it has to come before the drawing.
        stage.width = picture.width;
        stage.height = picture.height;
        stage.getContext('2d')?.drawImage(picture, 0, 0);
        setDrawnProject(project);
        setError('');
      } catch (failure) {
        if (isCurrent) setError(errorMessage(failure, '旧项目预览失败。'));
      }
    };
    void render();
    return () => {
      isCurrent = false;
    };
  }, [project]);

  const run = async (kind: 'flatten' | 'export', action: (picture: Blob) => Promise<void>): Promise<void> => {
    setRunning(kind);
    setError('');
    try {
      // Before that the stage is blank, and would be stored as the project's picture.
      if (!stageRef.current || drawnProject !== project) throw new Error('旧项目预览尚未完成。');
      await action(await encodeStage(stageRef.current));
    } catch (failure) {
      setError(errorMessage(failure, '操作失败。'));
    }
    // Reached after failures too, since the catch doesn't throw again; otherwise the buttons would
    // stay locked.
    setRunning(null);
  };

  return (
    <div className={styles.viewer}>
      <header className={styles.bar}>
        <Button variant="plain" icon={ArrowLeft} onClick={onBack}>
          项目列表
        </Button>
        <div className={styles.names}>
          <strong title={project.title} className="one-line">
            {project.title}
          </strong>
          <small>旧版自由画布 · 只读</small>
        </div>
        <Button icon={Download} disabled={running !== null} onClick={() => void run('export', onExport)}>
          导出
        </Button>
        <Button
          variant="primary"
          icon={Brush}
          isBusy={running !== null}
          disabled={running !== null}
          onClick={() => void run('flatten', onFlatten)}
        >
          转成平面图并修复
        </Button>
      </header>
      <div className={styles.stage}>
        <canvas ref={stageRef} role="img" aria-label={project.title} />
      </div>
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </div>
  );
}

async function encodeStage(stage: HTMLCanvasElement): Promise<Blob> {
  const picture = await new Promise<Blob | null>((resolve) => stage.toBlob(resolve, 'image/png'));
  // A canvas that can't be encoded yields null instead of an error, so it is turned into one
  // before an action sees it.
  if (!picture) throw new Error('图片编码失败。');
  return picture;
}
