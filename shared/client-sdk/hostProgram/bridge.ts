/** The desktop's loopback bridge to the control plane, as local programs and web pages know it. */

export const DESKTOP_BRIDGE_PORTS = { production: 28731, development: 28732 } as const;

/** Public pages of the web application post `{}` here to bring the desktop's window forward. */
export const DESKTOP_ACTIVATION_PATH = "/desktop/activate";

export const BRIDGE_TOKEN_HEADER = "x-corvane-desktop-bridge-token";
export const KELT_APPROVAL_HEADER = "x-corvane-kelt-approved-digest";
