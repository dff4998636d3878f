import type { SiteChatMessageJson } from "#schema/supportcenter/visitor/site_pb.js";

/** So long an address is shown; it holds for a minute more. */
export const LINK_MS = 4 * 60_000;

/** Files have an address for five minutes: one that still holds stays, so that pictures are not loaded again. */
export function makeFileLinks() {
  const links = new Map<string, { link: string; at: number }>();
  function withKnownLinks(message: SiteChatMessageJson): SiteChatMessageJson {
    if (!message.files?.length) return message;
    const files = message.files.map((file) => {
      const known = links.get(file.id!);
      if (known && Date.now() - known.at < LINK_MS - 10_000) return { ...file, link: known.link };
      links.set(file.id!, { link: file.link!, at: Date.now() });
      return file;
    });
    return { ...message, files };
  }

  return { withKnownLinks, hasAny: () => links.size > 0 };
}
