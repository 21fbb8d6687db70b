import wordmark from "./corvane-wordmark.svg?inline";

/** The mark with the product's name beside it. */
export function DesktopBrandWordmark() {
  return (
    <span className="block h-10 w-40" role="img" aria-label="Corvane">
      <img className="h-10 dark:hidden" src={wordmark} alt="" aria-hidden="true" draggable={false} />
      <img
        className="hidden h-10 brightness-0 invert dark:block"
        src={wordmark}
        alt=""
        aria-hidden="true"
        draggable={false}
      />
    </span>
  );
}
