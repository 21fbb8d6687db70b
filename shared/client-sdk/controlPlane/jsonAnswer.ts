import { parseJson } from "../validation/values.ts";

/** What an answer says; nothing where it is no JSON, as answers of proxies are. */
export const jsonAnswer = async (response: Response): Promise<unknown> => parseJson(await response.text());
