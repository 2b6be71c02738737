/*
 * Renders the repair container on a stored project in a browser page and checks that focus and
 * typed text survive a change of that project from elsewhere. The project is replaced in the
 * `projects` map, the change is announced, and typing goes on without a new click.
 */
import { afterEach, expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { page, userEvent } from 'vitest/browser';
import { announceReceivedWorks } from '../../../renderer/page/receivedWorks.ts';
import { PersonalCanvasRepairContainer } from '../../../renderer/personal-canvas/PersonalCanvasRepairContainer.tsx';
import { closeStoredProjects, storeProject } from './openStoredProject.ts';

afterEach(closeStoredProjects);

const ignore = (): void => undefined;

test('who writes what an AI edit shall do goes on writing when another computer saves the project', async () => {
  const { id, projects } = await storeProject({ width: 600, height: 400 });
  await render(
    <div style={{ position: 'fixed', inset: 0 }}>
      <PersonalCanvasRepairContainer
        source={null}
        activeProjectId={id}
        autoSaveSettings={{ enabled: false, delayMs: 5000 }}
        rememberPanelWidths={false}
        rememberView={false}
        onActiveProjectIdChange={ignore}
        onSourceChange={ignore}
        onGalleryItemAdded={ignore}
        onDirtyChange={ignore}
      />
    </div>,
  );
  const request = page.getByRole('textbox', { name: '整体修改要求' });
  await expect.element(page.getByText('600 × 400px')).toBeVisible();
  await request.click();
  await userEvent.keyboard('nice');
  const stored = projects.get(id)!;
  const nodes = stored.nodes.map((node) => Object.assign({}, node, { name: '秋' }));
  // The renamed nodes come with a revision one higher, as a save by another computer would leave
  // them.
  projects.set(id, { ...stored, nodes, graphRevision: stored.graphRevision + 1 });
  announceReceivedWorks([id]);
  // Once the new layer name is visible the change has arrived, so the next key is typed after it.
  await expect.element(page.getByText('秋')).toBeVisible();
  // With no click before it, this key reaches the field only if the text box kept its focus and
  // its 'nice'.
  await userEvent.keyboard('r');
  await expect.element(request).toHaveValue('nicer');
});
