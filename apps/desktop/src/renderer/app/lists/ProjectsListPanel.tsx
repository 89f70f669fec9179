/*
 * Shows the configs of the projects as rows of the shared navigator list and reports clicks to the
 * parent by slug. The context menu can jump to a project's sessions or ask to delete it. Choosing
 * deletion only puts the config into state, which mounts a confirmation; the bridge is called once
 * that is confirmed, and a toast tells the outcome. The rows come from the props alone, so a
 * deleted project disappears when the parent passes a new list.
 */
import type { LoadedProject } from '@orvik/shared/projects/types';
import { Folder, MessagesSquare, Plus, Trash2 } from 'lucide-react';
import { useMemo, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { ConfirmDialog } from '../../ui/kit/Dialog.tsx';
import { MenuItem, MenuSeparator } from '../../ui/kit/Menu.tsx';
import { EmptyPanel } from '../../ui/kit/Surface.tsx';
import { createSelectionStore } from '../../ui/selection/create-selection-store.ts';
import { toast } from '../../ui/toast/toast.ts';
import { SelectableNavigatorList } from './SelectableNavigatorList.tsx';

export interface ProjectsListPanelProps {
  projects: readonly LoadedProject[];
  workspaceId: string;
  onProjectClick: (slug: string) => void;
  /**
   * Without it the empty list shows its text but no button.
   */
  onAddProject?: (() => void) | undefined;
  /** Takes the project's id, by which sessions refer to it. */
  onJumpToSessions?: ((projectId: string) => void) | undefined;
  /**
   * Compared with slugs, which are the row ids here; a project's id would mark no row.
   */
  selectedProjectSlug: string | null;
}

/**
 * Lives outside the component, so the selection outlasts the panel being unmounted, and panels
 * mounted at the same time would share it.
 */
const projectSelection = createSelectionStore();

/** The navigator's list of projects. */
export function ProjectsListPanel(props: ProjectsListPanelProps) {
  const { projects, workspaceId, onProjectClick, onAddProject, onJumpToSessions, selectedProjectSlug } = props;
  const t = useT();
  // The project whose deletion awaits an answer; null shows no dialog. Keeping the config itself
  // lets the dialog go on naming the project even if it leaves the list meanwhile.
  const [deleted, setDeleted] = useState<LoadedProject['config'] | null>(null);
  const configs = useMemo(() => projects.map(({ config }) => config), [projects]);
  return (
    <>
      <SelectableNavigatorList
        items={configs}
        getId={({ slug }) => slug}
        selection={projectSelection}
        selectedId={selectedProjectSlug}
        onItemClick={({ slug }) => onProjectClick(slug)}
        containerProps={{ 'aria-label': t('sidebar.projects') }}
        mapItem={(project) => ({
          icon: <Folder />,
          title: project.name,
          subtitle: project.description?.trim() || project.workingDirectory,
          menu: (
            <>
              {onJumpToSessions && (
                <>
                  <MenuItem icon={<MessagesSquare />} onSelect={() => onJumpToSessions(project.id)}>
                    {t('projectsList.jumpToSessions')}
                  </MenuItem>
                  <MenuSeparator />
                </>
              )}
              <MenuItem icon={<Trash2 />} isDanger onSelect={() => setDeleted(project)}>
                {t('projectsList.delete')}
              </MenuItem>
            </>
          ),
        })}
        emptyState={
          <EmptyPanel
            icon={<Folder />}
            title={t('projectsList.empty')}
            description={t('projectsList.emptyDescription')}
            action={
              onAddProject && (
                <Button onClick={onAddProject}>
                  <Plus className="icon-small" />
                  {t('projectsList.addProject')}
                </Button>
              )
            }
          />
        }
      />
      {deleted && <DeleteProject project={deleted} workspaceId={workspaceId} onClose={() => setDeleted(null)} />}
    </>
  );
}

interface DeleteProjectProps {
  project: LoadedProject['config'];
  workspaceId: string;
  onClose: () => void;
}

function DeleteProject({ project: { slug, name }, workspaceId, onClose }: DeleteProjectProps) {
  const t = useT();
  // Closes the dialog before the call, so it can't be confirmed a second time while the bridge
  // works. The function keeps `slug` and `name` after the component is gone. After a failure the
  // user starts again from the menu.
  const remove = async () => {
    onClose();
    try {
      await bridge().deleteProject(workspaceId, slug);
      toast.success(t('projectsList.deleted', { name }));
    } catch (error) {
      console.error('[ProjectsListPanel] Failed to delete project:', error);
      toast.error(t('projectsList.deleteFailed'));
    }
  };
  return (
    <ConfirmDialog
      open
      onOpenChange={onClose}
      title={t('projectInfo.deleteProject')}
      confirmLabel={t('projectsList.delete')}
      isDanger
      onConfirm={() => void remove()}
    >
      {t('projectInfo.deleteConfirm', { name })}
    </ConfirmDialog>
  );
}
