export function DesktopCompleteBrandMark() {
  return (
    <img
      className="local-workbench-complete-brand-mark size-14"
      src="./brand/corvane-logo-mark-transparent.png"
      alt=""
      aria-hidden="true"
      draggable={false}
    />
  );
}
