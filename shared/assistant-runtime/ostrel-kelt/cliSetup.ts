const SETUP_CODES: readonly unknown[] = [
  "OSTREL_KELT_CLI_INSTALLATION_REQUIRED",
  "OSTREL_KELT_CLI_INSTALLATION_INVALID",
];

/** Whether the vendor's command-line tool has to be installed, or installed anew, before anything else. */
export const isOstrelCliSetupRequired = (failure: unknown): boolean =>
  failure instanceof Error && SETUP_CODES.includes(failure.message);
