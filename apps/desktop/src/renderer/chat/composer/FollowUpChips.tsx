export interface FollowUpItem {
  id: string;
  /** The number shown on it; its place in the list when absent. */
  index?: number | undefined;
  selectedText: string;
  noteLabel: string;
}
