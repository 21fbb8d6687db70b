import type { ReactNode } from "react";
import { ProductToaster } from "../components/feedback/ProductToaster.tsx";
import { WindowDragStrip } from "./WindowDragStrip.tsx";

interface FullWindowProps {
  /** Where something below has a toaster too, those sent to this one need its name. */
  readonly toasterId?: string;
  readonly children: ReactNode;
}

/** A screen over the whole window, with what a window without tabs needs around it. */
export function FullWindow({ toasterId, children }: FullWindowProps) {
  return (
    <div className="fixed inset-0 isolate z-40 bg-canvas">
      <WindowDragStrip />
      {children}
      <ProductToaster position="top-center" {...(toasterId === undefined ? {} : { id: toasterId })} />
    </div>
  );
}
