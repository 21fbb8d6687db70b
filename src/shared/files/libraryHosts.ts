/** Generated pages load their libraries and fonts from these, and nothing else from the web. */
export const LIBRARY_HOSTS = [
  "https://cdn.jsdelivr.net",
  "https://unpkg.com",
  "https://cdnjs.cloudflare.com",
  "https://esm.sh",
  "https://code.jquery.com",
  "https://cdn.tailwindcss.com",
  "https://cdn.plot.ly",
  "https://d3js.org",
  "https://fonts.googleapis.com",
  "https://fonts.gstatic.com",
].join(" ");
