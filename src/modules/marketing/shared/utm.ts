/** The address with what tells from which network a visitor comes. */
export function buildUtmLink(url: string, title = "", network = ""): string {
  // Text that is not a full address comes back unchanged, since `new URL` would throw on it.
  if (!url || !URL.canParse(url)) return url || "";
  const link = new URL(url);
  // `set` replaces a parameter that the address already has, so a second run adds no duplicates.
  link.searchParams.set("utm_source", "orbiva");
  link.searchParams.set("utm_medium", "social");
  if (title)
    link.searchParams.set(
      "utm_campaign",
      title
        .toLowerCase()
        .replace(/[^a-z0-9]+/g, "-")
        .replace(/^-|-$/g, ""),
    );
  if (network) link.searchParams.set("utm_content", network.replace("SOCIAL_NETWORK_", "").toLowerCase());
  return link.toString();
}
