/** Shared by all host contexts of this desktop. */
export interface DesktopHostPreferences {
  /** Start the host when a reconcile finds it stopped. */
  readonly autoStart: boolean;
  /** Stop the host when the application quits. */
  readonly autoStop: boolean;
}

export const DEFAULT_DESKTOP_HOST_PREFERENCES: DesktopHostPreferences = Object.freeze({
  autoStart: true,
  autoStop: false,
});
