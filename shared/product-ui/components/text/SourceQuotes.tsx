/** The words that a statement rests on. */
export const SourceQuotes = ({ quotes }: { readonly quotes: readonly string[] }) =>
  quotes.length > 0 && (
    <ul className="grid gap-1.5">
      {quotes.map((quote, index) => (
        <li key={index}>
          <blockquote className="border-l-2 border-accent/40 pl-3 text-sm wrap-anywhere text-muted">
            {quote}
          </blockquote>
        </li>
      ))}
    </ul>
  );
