import darkLogo from "./corvane-logo-dark.svg?inline";
import lightLogo from "./corvane-logo-light.svg?inline";

export function DesktopBrandMark({ className = "brand-logo" }: { readonly className?: string }) {
  return (
    <span className={className} role="img" aria-label="Corvane">
      <img className="logo-light size-full dark:hidden" src={lightLogo} alt="" draggable={false} />
      <img className="logo-dark hidden size-full dark:block" src={darkLogo} alt="" draggable={false} />
    </span>
  );
}
