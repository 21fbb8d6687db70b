const ask = async () => globalThis.corvaneDesktop.app.info();

/**
 * The page's first question. Imported before everything else it is on its way while the rest of the
 * page's code is still being read, and answered before the first picture needs it.
 */
export const firstAnswer = ask();

firstAnswer.then(
  // Shows in the developer tools how long a start took, and to the benchmark.
  () => performance.mark("corvane:host-answered"),
  // Whoever shows the answer shows its failure.
  () => undefined,
);
