/** The top of a window without tabs, by which it is moved. It lies below everything that can be pressed. */
export function WindowDragStrip() {
  return <div aria-hidden="true" className="fixed inset-x-0 top-0 -z-10 h-8" data-cvn-drag-region="true" />;
}
