import { redactSecrets, shownRedaction, type RedactionStyle } from "../text/redaction.ts";

const style: RedactionStyle = { ...shownRedaction, mask: "[已隐藏]", tokenMask: "[已隐藏凭据]" };

/** Takes credentials out of what a recording stores: spoken and shown texts, notes and names of elements. */
export const redactSensitiveText = (text: string): string => redactSecrets(text, style);
