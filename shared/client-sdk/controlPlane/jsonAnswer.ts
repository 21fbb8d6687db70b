/** What an answer says; nothing where it is no JSON, as answers of proxies are. */
export async function jsonAnswer(response: Response): Promise<unknown> {
  const content = await response.text();
  try {
    return JSON.parse(content) as unknown;
  } catch {
    return undefined;
  }
}
