interface StateKeepingParent {
  readonly moveBefore?: (element: Node, next: Node | null) => void;
}

/** Moves an element to the end of another one. A frame in it goes on as it is, where the browser can do that. */
export function moveKeepingState(element: HTMLElement, parent: HTMLElement): void {
  const { moveBefore } = parent as StateKeepingParent;
  if (moveBefore && element.isConnected && parent.isConnected) moveBefore.call(parent, element, null);
  else parent.append(element);
}

interface ReleasableSurface {
  readonly release: () => void;
}

/** Ends a view for good. It is out of both lists before its frame and connection end. */
export function releaseViewSurface(
  surfaces: Map<string, ReleasableSurface>,
  pausedIds: Set<string>,
  id: string,
): void {
  const surface = surfaces.get(id);
  surfaces.delete(id);
  pausedIds.delete(id);
  surface?.release();
}
