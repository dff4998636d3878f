/** What the social networks take, and how a post reads there. One file for client and gateway. */
import type {
  PublicationJson,
  PublicationStatusJson,
  SocialNetworkJson,
  SocialPostJson,
} from "#schema/socialpost/socialpost_pb.js";

interface NetworkInfo {
  text: string;
  icon: string;
  color: string;
}

interface Network extends NetworkInfo {
  value: SocialNetworkJson;
  /** Key of the network's provider among the connections. */
  service: string;
  /** The longest caption, hashtags included. */
  characters: number;
  /** The most pictures and videos in one post. */
  media: number;
}

export const networkOptions: readonly Network[] = [
  {
    value: "SOCIAL_NETWORK_INSTAGRAM",
    text: "Instagram",
    icon: "ri-instagram-line",
    color: "#E4405F",
    service: "instagram",
    characters: 2200,
    media: 10,
  },
  {
    value: "SOCIAL_NETWORK_FACEBOOK",
    text: "Facebook",
    icon: "ri-facebook-circle-fill",
    color: "#1877F2",
    service: "facebook",
    characters: 63_206,
    media: 10,
  },
  {
    value: "SOCIAL_NETWORK_LINKEDIN",
    text: "LinkedIn",
    icon: "ri-linkedin-box-fill",
    color: "#0A66C2",
    service: "linkedin",
    characters: 3000,
    media: 20,
  },
  {
    value: "SOCIAL_NETWORK_X",
    text: "X",
    icon: "ri-twitter-x-line",
    color: "#000000",
    service: "x",
    characters: 280,
    media: 4,
  },
  {
    value: "SOCIAL_NETWORK_TIKTOK",
    text: "TikTok",
    icon: "ri-tiktok-line",
    color: "#000000",
    service: "tiktok",
    characters: 2200,
    media: 35,
  },
  {
    value: "SOCIAL_NETWORK_THREADS",
    text: "Threads",
    icon: "ri-threads-line",
    color: "#000000",
    service: "threads",
    characters: 500,
    media: 20,
  },
];

const byValue = new Map<string, Network>(networkOptions.map((network) => [network.value, network]));
export const networkOf = (network = ""): Network | undefined => byValue.get(network);

export function getNetworkInfo(network = ""): NetworkInfo {
  const { text = network, icon = "ri-global-line", color = "#666666" } = byValue.get(network) ?? {};
  return { text, icon, color };
}

export const getCharacterLimit = (network = ""): number => byValue.get(network)?.characters ?? 0;
export const getMediaLimit = (network = ""): number => byValue.get(network)?.media ?? 0;

/** Each tag once, without blanks around and inside it. */
export const normalizeTagStringArray = (list: readonly unknown[] | null | undefined): string[] => {
  const seen = new Map<string, string>();
  for (const entry of list ?? []) {
    const tag = String(entry ?? "").trim();
    if (tag && tag !== "#" && !seen.has(tag.toLowerCase())) seen.set(tag.toLowerCase(), tag);
  }
  return [...seen.values()];
};

const withSign = (tag: string) => `#${tag.replace(/^#+/, "").replace(/\s+/g, "")}`;

/** The caption as it goes out on a network, with its hashtags. */
export function publishedContentFor(
  { content = "", hashtags = [] }: Pick<SocialPostJson, "content" | "hashtags">,
  publication?: Pick<PublicationJson, "customContent" | "customHashtags">,
): string {
  const text = publication?.customContent?.trim() ? publication.customContent : (content ?? "");
  const tags = normalizeTagStringArray(publication?.customHashtags?.length ? publication.customHashtags : hashtags).map(
    withSign,
  );
  return tags.length ? `${text}\n\n${tags.join(" ")}` : text;
}

const states = (...names: string[]) => new Set(names.map((name) => `PUBLICATION_STATUS_${name}`));
const pending = states("UNSPECIFIED", "DRAFT", "SCHEDULED", "FAILED");
const locked = states("PUBLISHING", "PUBLISHED");
const over = states("UNPUBLISHED", "REMOVED", "CANCELLED");

export const isPending = ({ status = "PUBLICATION_STATUS_DRAFT" }: { status?: PublicationStatusJson }): boolean =>
  pending.has(status);
export const isLive = ({ status }: { status?: PublicationStatusJson }): boolean =>
  status === "PUBLICATION_STATUS_PUBLISHED";
/** The publication is going out or is out: its account, text and date are fixed. */
export const isLocked = ({ status = "" }: { status?: string }): boolean => locked.has(status);
/** The publication was removed or given up: it cannot be scheduled again, only replaced by a new one. */
export const isOver = ({ status = "" }: { status?: string }): boolean => over.has(status);
export const isApproved = ({ approvalStatus }: { approvalStatus?: string }): boolean =>
  approvalStatus === "APPROVAL_STATUS_APPROVED";

/** What a network refuses before anything is sent to it, or nothing. */
export function faultFor(post: SocialPostJson, publication: PublicationJson): string {
  const { text } = getNetworkInfo(publication.network);
  const media = post.medias?.length ?? 0;
  if (publication.network === "SOCIAL_NETWORK_INSTAGRAM" && !post.medias?.some(({ url, fileId }) => url || fileId))
    return `${text} requer pelo menos uma mídia (imagem ou vídeo) para publicar.`;
  if (media > getMediaLimit(publication.network))
    return `${text}: ${media} mídias, o limite é ${getMediaLimit(publication.network)}`;
  const used = publishedContentFor(post, publication).length;
  if (used > getCharacterLimit(publication.network))
    return `${text}: ${used} caracteres, o limite é ${getCharacterLimit(publication.network)}`;
  return "";
}
