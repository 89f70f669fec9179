export function AddWorkspaceWizard(_props: { onClose: () => void }) {
  return null;
}
