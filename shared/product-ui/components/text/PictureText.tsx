/** What a model reads in place of a picture. The picture's own name says nothing new. */
export function PictureText({ alt = "", src }: { readonly alt?: string | undefined; readonly src: string }) {
  if (alt.trim() === "" || src.includes(alt) || src.includes(encodeURIComponent(alt))) return undefined;
  return (
    <small data-left-out="" className="block">
      {alt}
    </small>
  );
}
