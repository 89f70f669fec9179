import type { MouseEvent } from 'react';

/** Follows the pointer from a press on a border until it is released, and reports how far it has come. */
export function dragColumns(press: MouseEvent, onMove: (by: number) => void): void {
  press.preventDefault();
  const { body } = document;
  const before = body.style.cssText;
  body.style.userSelect = 'none';
  body.style.cursor = 'col-resize';
  const move = ({ clientX }: globalThis.MouseEvent) => onMove(clientX - press.clientX);
  const release = () => {
    body.style.cssText = before;
    document.removeEventListener('mousemove', move);
    document.removeEventListener('mouseup', release);
  };
  document.addEventListener('mousemove', move);
  document.addEventListener('mouseup', release);
}
