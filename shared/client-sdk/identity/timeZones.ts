import { hasControlCharacter, isString } from "../validation/values.ts";

/** Whatever zone the device is in. */
export const DEVICE_TIME_ZONE = "__browser__";

/** Whether this names the device's own zone, or one that this runtime supports. */
export function isTimeZone(value: unknown): value is string {
  if (value === DEVICE_TIME_ZONE) return true;
  if (!isString(value) || value === "" || value.length > 100 || hasControlCharacter(value)) return false;
  try {
    new Intl.DateTimeFormat("zh-CN", { timeZone: value }).format(0);
    return true;
  } catch {
    return false;
  }
}

export const isNamedTimeZone = (value: unknown): value is string =>
  value !== DEVICE_TIME_ZONE && isTimeZone(value);
