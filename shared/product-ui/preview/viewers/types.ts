import type { FileTarget, ReadyResourcePreview } from "../types.ts";

export interface ViewerProps {
  readonly file: FileTarget;
  readonly name: string;
  readonly preview: ReadyResourcePreview;
}
