import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import { boundedText } from "../../shared/fieldRules.ts";
import { recordReaders, type Reader } from "../../shared/recordReaders.ts";

/** How every field about members and organizations is read; all of them fail with one code. */

export const MEMBERSHIP_INVALID = "DESKTOP_MEMBERSHIP_RESPONSE_INVALID";

export const { refuse, that, recordOfOnly, list } = recordReaders(MEMBERSHIP_INVALID);

export const line =
  (maximum: number): Reader<string> =>
  (value) =>
    boundedText(value, maximum, MEMBERSHIP_INVALID);

/** In lower case, so that ids can be compared. */
export const uuid: Reader<string> = (value) => that(isUuid)(line(36)(value)).toLowerCase();

/** Null and the empty text are nothing, too. */
export const optional =
  <Value>(read: Reader<Value>): Reader<Value | undefined> =>
  (value) =>
    value === undefined || value === null || value === "" ? undefined : read(value);
