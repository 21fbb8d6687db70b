import { parseJson } from "../validation/values.ts";

/** The response's JSON body, or undefined if it has none, as with a proxy's error page. */
export const readJsonResponse = async (response: Response): Promise<unknown> =>
  parseJson(await response.text());
