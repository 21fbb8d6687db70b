const LINE_PIXELS = 16;
const PIXELS_PER_E_FOLD = 200;

/** The anchor is the pointer's position from the element's centre. */
type Zoom = (factor: number, anchor: { readonly x: number; readonly y: number }) => void;

/** Turns the wheel with the control key, and so a pinch, into zoom steps. Returns what removes it. */
export function installWheelZoom(
  element: HTMLElement | null,
  zoom: Zoom | undefined,
  always = false,
): (() => void) | undefined {
  if (!element || !zoom) return undefined;
  const onWheel = (event: WheelEvent) => {
    if (!(always || event.ctrlKey) || !event.cancelable) return;
    event.preventDefault();
    const distance = event.deltaY * ([1, LINE_PIXELS, element.clientHeight][event.deltaMode] ?? 1);
    const { left, top, width, height } = element.getBoundingClientRect();
    zoom(Math.exp(-distance / PIXELS_PER_E_FOLD), {
      x: event.clientX - left - width / 2,
      y: event.clientY - top - height / 2,
    });
  };
  element.addEventListener("wheel", onWheel, { passive: false });
  return () => element.removeEventListener("wheel", onWheel);
}
