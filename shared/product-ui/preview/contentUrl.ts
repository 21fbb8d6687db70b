const urls = new WeakMap<Blob, string>();
const forgotten = new FinalizationRegistry<string>((url) => URL.revokeObjectURL(url));

/**
 * An address for the content, which lasts as long as that: a picture that gets another one, as after a look at another
 * tab, loads anew and loses its reader's place.
 */
export function contentUrl(content: string | Blob): string;
export function contentUrl(content: string | Blob | undefined): string | undefined;
export function contentUrl(content: string | Blob | undefined): string | undefined {
  if (!(content instanceof Blob)) return content;
  const known = urls.get(content);
  if (known !== undefined) return known;
  const url = URL.createObjectURL(content);
  urls.set(content, url);
  forgotten.register(content, url);
  return url;
}
