/** The logos of the providers as inline images, so that a page full of them asks for none. Who has no icon gets letters. */
import amazon from "remixicon/icons/Logos/amazon-fill.svg?raw";
import anthropic from "remixicon/icons/Logos/anthropic-fill.svg?raw";
import deepseek from "remixicon/icons/Logos/deepseek-fill.svg?raw";
import drive from "remixicon/icons/Logos/drive-fill.svg?raw";
import dropbox from "remixicon/icons/Logos/dropbox-fill.svg?raw";
import facebookCircle from "remixicon/icons/Logos/facebook-circle-fill.svg?raw";
import gemini from "remixicon/icons/Logos/gemini-fill.svg?raw";
import google from "remixicon/icons/Logos/google-fill.svg?raw";
import grokAi from "remixicon/icons/Logos/grok-ai-fill.svg?raw";
import instagram from "remixicon/icons/Logos/instagram-fill.svg?raw";
import linkedinBox from "remixicon/icons/Logos/linkedin-box-fill.svg?raw";
import meta from "remixicon/icons/Logos/meta-fill.svg?raw";
import microsoft from "remixicon/icons/Logos/microsoft-fill.svg?raw";
import mixtral from "remixicon/icons/Logos/mixtral-fill.svg?raw";
import openai from "remixicon/icons/Logos/openai-fill.svg?raw";
import pinterest from "remixicon/icons/Logos/pinterest-fill.svg?raw";
import slack from "remixicon/icons/Logos/slack-fill.svg?raw";
import telegram from "remixicon/icons/Logos/telegram-fill.svg?raw";
import threads from "remixicon/icons/Logos/threads-fill.svg?raw";
import tiktok from "remixicon/icons/Logos/tiktok-fill.svg?raw";
import twitterX from "remixicon/icons/Logos/twitter-x-fill.svg?raw";
import unsplash from "remixicon/icons/Logos/unsplash-fill.svg?raw";
import whatsapp from "remixicon/icons/Logos/whatsapp-fill.svg?raw";
import youtube from "remixicon/icons/Logos/youtube-fill.svg?raw";
import zhipuAi from "remixicon/icons/Logos/zhipu-ai-fill.svg?raw";

/**
 * What `draw` needs to make one image: the background and what stands on it in white.
 */
interface Logo {
  colour: string;
  /** The drawing, or up to two letters. */
  mark: string;
}

/**
 * Keys must be written as `normalise` leaves them, in lower case letters and digits only, or
 * `find` never meets them. Providers that share a drawing, as the Google ones do, are told apart
 * by their colour.
 */
const drawn: Record<string, Logo> = {
  amazon: { colour: "#ff9900", mark: amazon },
  anthropic: { colour: "#c15f3c", mark: anthropic },
  deepseek: { colour: "#4d6bfe", mark: deepseek },
  facebook: { colour: "#1877f2", mark: facebookCircle },
  gemini: { colour: "#4285f4", mark: gemini },
  googledrive: { colour: "#1a73e8", mark: drive },
  googleads: { colour: "#34a853", mark: google },
  googleanalytics: { colour: "#e37400", mark: google },
  googleplaces: { colour: "#ea4335", mark: google },
  googlecalendar: { colour: "#4285f4", mark: google },
  instagram: { colour: "#c13584", mark: instagram },
  linkedin: { colour: "#0a66c2", mark: linkedinBox },
  metaads: { colour: "#0668e1", mark: meta },
  mistral: { colour: "#fa520f", mark: mixtral },
  onedrive: { colour: "#0078d4", mark: microsoft },
  openai: { colour: "#10a37f", mark: openai },
  pinterest: { colour: "#bd081c", mark: pinterest },
  slack: { colour: "#4a154b", mark: slack },
  telegram: { colour: "#26a5e4", mark: telegram },
  threads: { colour: "#101010", mark: threads },
  tiktok: { colour: "#101010", mark: tiktok },
  twitterx: { colour: "#101010", mark: twitterX },
  unsplash: { colour: "#101010", mark: unsplash },
  whatsapp: { colour: "#25d366", mark: whatsapp },
  xai: { colour: "#101010", mark: grokAi },
  youtube: { colour: "#ff0000", mark: youtube },
  zai: { colour: "#2d5bff", mark: zhipuAi },
  dropbox: { colour: "#0061ff", mark: dropbox },
};

/**
 * Providers shown by letters; their background comes from the key through `colourOf`. The letters
 * go into the SVG as they are, so a mark with "<" or "&" would break the image.
 */
const lettered: Record<string, string> = {
  apollo: "Ap",
  asaas: "As",
  bancocora: "Co",
  bb: "BB",
  bling: "Bl",
  bradesco: "Br",
  brazilpays: "BP",
  c6bank: "C6",
  cielo: "Ci",
  cloudflare: "Cf",
  contaazul: "CA",
  correios: "Cr",
  fortes: "Fo",
  efipay: "Ef",
  hikvision: "Hk",
  hqrental: "HQ",
  hubspot: "Hs",
  inter: "In",
  itau: "It",
  lojaintegrada: "LI",
  magento: "Ma",
  mailgun: "Mg",
  resend: "Re",
  mercadolivre: "ML",
  mercadopago: "MP",
  nupay: "Nu",
  nuvemfiscal: "NF",
  pagarme: "Pg",
  paghiper: "PH",
  pexels: "Px",
  pixabay: "Pb",
  pipedrive: "Pd",
  rdcrm: "RD",
  salesforce: "Sf",
  infinitepay: "IP",
  rede: "Rd",
  moonshot: "Mo",
  sendgrid: "SG",
  shopify: "Sh",
  sicredi: "Si",
  sicoob: "Sc",
  stripe: "St",
  transfeera: "Tf",
  vtex: "VT",
  woocommerce: "Wo",
  twilio: "Tw",
  smtp: "@",
  canva: "Ca",
  clearsale: "CS",
  konduto: "Ko",
  riskified: "Ri",
  signifyd: "Sg",
  shopee: "Se",
  magalu: "Mu",
  americanas: "Am",
  casasbahia: "CB",
};

/** Two keys of one house. */
const sameAs: Record<string, string> = {
  metapixel: "facebook",
  gerencianet: "efipay",
  linkedinad: "linkedin",
  rdstation: "rdcrm",
  tiktokads: "tiktok",
  x: "twitterx",
};

/**
 * Other spellings, replaced once at lookup and not followed further. The target must therefore be
 * a key of `images`: "linkedinads" becomes "linkedinad", which is there because `sameAs` has put
 * it there.
 */
const aliases: Record<string, string> = {
  linkedinads: "linkedinad",
  xtwitter: "twitterx",
  twitter: "twitterx",
  transfera: "transfeera",
  wooocommerce: "woocommerce",
  efi: "efipay",
  whatsappweb: "whatsapp",
  uazapi: "whatsapp",
  velquor: "whatsapp",
};

/**
 * The number and the order of these colours decide who gets which: a change here recolours the
 * lettered providers.
 */
const colours = ["#0f766e", "#1d4ed8", "#7c3aed", "#b45309", "#be123c", "#15803d", "#0e7490", "#4338ca"];
/**
 * Adds up the character codes and takes the remainder, so a key has the same colour on every load.
 * For "bb", 98 + 98 = 196, and 196 % 8 = 4 gives "#be123c".
 */
const colourOf = (text: string) =>
  colours[[...text].reduce((sum, letter) => sum + letter.charCodeAt(0), 0) % colours.length];

/**
 * Puts a white drawing or white letters on a rounded square of 40 by 40 and returns it as an
 * address that an image can show directly.
 */
function draw({ colour, mark }: Logo): string {
  // The raw icon becomes an SVG inside the SVG. Its first `fill` is swapped for white together
  // with place and size: 8 + 24 + 8 = 40 puts it in the middle. An icon without exactly that
  // `fill` text would stay unplaced and uncoloured.
  const inner = mark.startsWith("<svg")
    ? mark.replace('fill="currentColor"', 'fill="#fff" x="8" y="8" width="24" height="24"')
    : `<text x="20" y="26" text-anchor="middle" font-family="Inter,system-ui,sans-serif" font-size="16" font-weight="600" fill="#fff">${mark}</text>`;
  const image = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40"><rect width="40" height="40" rx="9" fill="${colour}"/>${inner}</svg>`;
  // The encoding is needed: a bare "#" of a colour would end the data and begin a fragment.
  return `data:image/svg+xml,${encodeURIComponent(image)}`;
}

/**
 * All images are drawn once, when the module loads; later lookups only read the map. The lettered
 * ones come second, so a key in both lists would end up with its letters.
 */
const images = new Map([
  ...Object.entries(drawn).map(([key, logo]) => [key, draw(logo)] as const),
  ...Object.entries(lettered).map(([key, mark]) => [key, draw({ colour: colourOf(key), mark })] as const),
]);
// Runs after the map is filled, since it copies finished images. A target has to be there already,
// from the lists above or from an earlier pair; the `!` would hide a missing one.
for (const [key, other] of Object.entries(sameAs)) images.set(key, images.get(other)!);

/**
 * The grey image with three dots for whoever has no logo. It is the default `fallback` below; a
 * caller who passes an empty text gets undefined instead.
 */
export const defaultIntegrationLogo = draw({ colour: "#64748b", mark: "•••" });

/**
 * Makes a service name and a file name comparable: "Google-Drive.svg" loses its case, then its
 * ending, then the hyphen, and becomes "googledrive". The ending must go before the other signs,
 * because afterwards there is no dot left to find it by. Null and undefined give an empty text.
 */
const normalise = (value: unknown): string =>
  String(value ?? "")
    .trim()
    .toLowerCase()
    .replace(/\.[^.]*$/, "")
    .replace(/[^a-z\d]/g, "");

/**
 * Undefined means no logo known, which lets the caller try its next source. An empty value and
 * "unknown" end here without a lookup.
 */
function find(value: unknown): string | undefined {
  const key = normalise(value);
  return !key || key === "unknown" ? undefined : images.get(aliases[key] ?? key);
}

/** Of a connection, a provider of the catalogue or a card; the address of a logo elsewhere is never answered. */
export const resolveIntegrationLogo = (
  item: { service?: string; logoFile?: string; logoUrl?: string } | null | undefined,
  fallback: string | undefined = defaultIntegrationLogo,
): string | undefined => find(item?.service) ?? find(item?.logoFile || item?.logoUrl) ?? (fallback || undefined);
