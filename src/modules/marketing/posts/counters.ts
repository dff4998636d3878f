/** How much of a network's caption limit a post uses. */
import type { PublicationJson, SocialPostJson } from "#schema/socialpost/socialpost_pb.js";
import { getCharacterLimit, getNetworkInfo, publishedContentFor } from "../shared/networks";

interface ContentCounter {
  network: string;
  text: string;
  color: string;
  iconClass: string;
  remaining: number;
  overLimit: boolean;
  valueLabel: string;
  /**
   * Lengths of the filled and the empty part of the ring, as an SVG dash pattern.
   */
  ringDashArray: string;
}

/**
 * About 94.25, for a radius of 15. Whatever draws the ring needs the same radius, or the dashes no
 * longer match the share used.
 */
const CIRCUMFERENCE = 2 * Math.PI * 15;

/**
 * Gives one counter per distinct network of the publications, or one for the selected network when
 * there are none. With neither, the list is empty.
 */
export function contentCounters(
  post: SocialPostJson,
  publications: readonly PublicationJson[],
  selectedNetwork: string | null,
): ContentCounter[] {
  const networks = publications.length ? publications.map(({ network }) => network ?? "") : [selectedNetwork ?? ""];
  return [...new Set(networks.filter(Boolean))].map((network) => {
    const { text, color, icon } = getNetworkInfo(network);
    const limit = getCharacterLimit(network);
    // Hashtags count here: in the tests 2190 characters and two tags come to 2204, 4 over
    // Instagram's 2200.
    const used = publishedContentFor(
      post,
      publications.find((publication) => publication.network === network),
    ).length;
    const remaining = limit - used;
    // A limit of 0 would divide by zero, so the ring stays empty then. Above the limit it stops at
    // full.
    const fill = limit ? Math.min(1, used / limit) : 0;
    return {
      network,
      text,
      color,
      iconClass: icon,
      remaining,
      overLimit: remaining < 0,
      valueLabel: remaining < 0 ? `${-remaining} acima do limite` : `${used}/${limit}`,
      ringDashArray: `${(fill * CIRCUMFERENCE).toFixed(2)} ${(CIRCUMFERENCE - fill * CIRCUMFERENCE).toFixed(2)}`,
    };
  });
}

/** The worst excess of the caption alone. */
export function stripCharOverflow({ content = "", publications = [] }: SocialPostJson): string {
  // Measures content without hashtags, so a caption can pass here and still be over in
  // contentCounters. Only the network with the largest excess is named.
  const over = publications
    .map(({ network = "" }) => ({ network, excess: content.length - getCharacterLimit(network) }))
    .filter(({ excess }) => excess > 0)
    .toSorted((a, b) => b.excess - a.excess)[0];
  return over ? `${over.excess} acima do ${getNetworkInfo(over.network).text}` : "";
}

/** A caption with what is too much of it marked. */
export function getCompareContentParts(content: string, network = ""): { text: string; isExcess: boolean }[] {
  if (!content)
    return [
      { text: "A legenda do post aparecerá aqui para você revisar antes de salvar ou publicar.", isExcess: false },
    ];
  const limit = getCharacterLimit(network);
  // Both slices together always give back the whole text: 282 characters against a limit of 280
  // become 280 and 2.
  return content.length <= limit
    ? [{ text: content, isExcess: false }]
    : [
        { text: content.slice(0, limit), isExcess: false },
        { text: content.slice(limit), isExcess: true },
      ];
}
