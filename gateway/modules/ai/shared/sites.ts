/** Websites from which agents learn. This gateway never opens typed addresses: it knows only a sample site, whose pages are built in. */
import type { CheckSiteResponseJson } from "#schema/ai/agent/agent_pb.js";
import { SAMPLE_SITE, sampleSite, type SitePage } from "../../supportcenter/shared/sampleSite.ts";

const ROOT = `https://${SAMPLE_SITE}`;

/** The site's index for AI, in which the last page is missing, as happens on real sites. */
const index = sampleSite.filter(({ path }) => path !== "/contato");

const readAddress = (text: string): URL | undefined => {
  const url = URL.parse(text.trim());
  return url?.protocol === "https:" && url.hostname === SAMPLE_SITE && !url.username ? url : undefined;
};

const pathOf = ({ pathname }: URL) => pathname.replace(/\/+$/, "") || "/";
const covered = (path: string) =>
  index.filter((page) => path === "/" || page.path === path || page.path.startsWith(`${path}/`));

/** The pages that an agent with this address knows: those of the index that begin with it, else the page alone. */
export function pagesOf(address: string): SitePage[] {
  const url = readAddress(address);
  if (!url) return [];
  const pages = covered(pathOf(url));
  return pages.length ? pages : sampleSite.filter(({ path }) => path === pathOf(url));
}

export function checkSite(address: string): CheckSiteResponseJson {
  const url = readAddress(address);
  const path = url && pathOf(url);
  if (!path || !sampleSite.some((page) => page.path === path)) return { reachable: false };
  const pagesUsed = covered(path).length;
  return {
    reachable: true,
    indexUrl: `${ROOT}/llms.txt`,
    indexPages: index.length,
    pagesUsed,
    suggestedUrl: pagesUsed < index.length ? ROOT : "",
  };
}
