/** Whose account a connection is after somebody has signed in at the provider: his page, his pixel, or himself. */
import type { IntegrationJson, OAuthAccountJson } from "#schema/integrations/integrations_pb.js";
import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { serviceKey } from "../shared/catalog";
import { appliers, applyLinkedInPage, applyProfile, type ProviderProfile } from "./appliers";
import { ConsentRefused } from "./consentWindow";
import { listFacebookPages, listMetaPixels } from "./metaLists";

/**
 * The key comes back from Ask as the answer, so keys within one list must differ.
 */
export interface Choice {
  key: string;
  title: string;
  subtitle?: string;
}
/** Answers the key of what the user chose, or nothing. */
export type Ask = (title: string, description: string, choices: Choice[]) => Promise<string>;

/**
 * The receipt is what the page and pixel lists are requested with, and it ends up as the access
 * token of the record. The accounts are the candidates for Analytics and LinkedIn.
 */
interface SignedIn {
  receipt: string;
  profile: OAuthAccountJson;
  accounts: OAuthAccountJson[];
}

/** Asks only where there is more than one. */
async function pick(
  ask: Ask,
  [title, description]: [string, string],
  found: ProviderProfile[],
  [idName, nameName]: [string, string],
): Promise<ProviderProfile> {
  // With an empty list this would give undefined, so the callers deal with having found nothing
  // before they come here.
  if (found.length < 2) return found[0];
  const choices = found.map((one) => ({
    key: String(one[idName]),
    title: String(one[nameName] ?? one[idName]),
    subtitle: one.businessName as string,
  }));
  // An empty answer means that the user backed out. It ends the whole choice with ConsentRefused
  // before any applier has run for it.
  const key = await ask(title, description, choices);
  if (!key) throw new ConsentRefused("A escolha foi cancelada.");
  // Keys were handed out as text, so ids are compared as text; a numeric id would otherwise not
  // match. The assertion relies on ask returning one of the given keys.
  return found.find((one) => String(one[idName]) === key)!;
}

async function chooseFacebookPage(integration: IntegrationJson, { receipt }: SignedIn, ask: Ask) {
  let pages = await listFacebookPages(receipt);
  // Repeats the request for as long as no page arrives and the user picks the one choice offered,
  // "again". An empty answer leaves the loop by throwing.
  while (!pages.length) {
    const none = "Nenhuma página do Facebook foi recebida para esta conta.";
    if (!(await ask("Páginas do Facebook", none, [{ key: "again", title: "Tentar de novo" }])))
      throw new ConsentRefused(none);
    pages = await listFacebookPages(receipt);
  }
  const words: [string, string] = ["Qual página?", "Os posts sairão pela página escolhida."];
  // The receipt serves as the token only if the chosen page brings none of its own.
  appliers.facebook(integration, await pick(ask, words, pages, ["id", "name"]), receipt);
}

async function chooseMetaPixel(integration: IntegrationJson, { receipt }: SignedIn, ask: Ask) {
  const { pixels, error: reason } = await listMetaPixels(receipt);
  // The reason given with the list is preferred to the general sentence, as it can tell a failed
  // request from an account without pixels.
  if (!pixels.length) throw new Error(reason || "Esta conta não tem nenhum pixel.");
  const words: [string, string] = ["Qual pixel?", "A loja avisará este pixel das visitas e das vendas."];
  appliers.metapixel(integration, await pick(ask, words, pixels, ["pixelId", "pixelName"]), receipt);
}

async function chooseAnalyticsProperty(integration: IntegrationJson, { receipt, accounts }: SignedIn, ask: Ask) {
  // The properties come with the sign-in, so nothing is requested here, unlike for pages and
  // pixels. An account without values counts as an empty object.
  const properties = accounts.map(({ values = {} }) => values);
  if (!properties.length) throw new Error("Esta conta não tem nenhuma propriedade do Google Analytics.");
  const words: [string, string] = ["Qual propriedade?", "As visitas da loja serão medidas nela."];
  const chosen = await pick(ask, words, properties, ["measurementId", "streamDisplayName"]);
  appliers.googleanalytics(integration, chosen, receipt);
}

async function chooseLinkedInPage(integration: IntegrationJson, { receipt, profile, accounts }: SignedIn, ask: Ask) {
  // The member is applied before the question, since his name labels the first choice and his
  // client id and token stay even if a page is chosen. Without pages there is nothing to ask.
  appliers.linkedin(integration, profile.values ?? {}, receipt);
  if (!accounts.length) return;
  // The prefix keeps page ids apart from "member", whatever they are: page 42 becomes "org-42".
  const choices = [
    { key: "member", title: integration.name || "Meu perfil", subtitle: "Perfil pessoal" },
    ...accounts.map(({ id, name }) => ({ key: `org-${id}`, title: name || id!, subtitle: "Página da empresa" })),
  ];
  const key = await ask(
    "Onde publicar no LinkedIn",
    "Escolha se os posts sairão no seu perfil ou em uma das páginas que você administra.",
    choices,
  );
  if (!key) throw new ConsentRefused("Seleção da conta do LinkedIn cancelada.");
  // "member" matches no account, so the empty object is applied and clears the organisation id; a
  // page puts in its own id and name.
  applyLinkedInPage(integration, accounts.find(({ id }) => key === `org-${id}`) ?? {});
}

const choosers: Record<string, typeof chooseFacebookPage> = {
  facebook: chooseFacebookPage,
  metapixel: chooseMetaPixel,
  googleanalytics: chooseAnalyticsProperty,
  linkedin: chooseLinkedInPage,
};

export async function chooseProfile(
  service: string | undefined,
  integration: IntegrationJson,
  signedIn: SignedIn,
  ask: Ask,
): Promise<void> {
  const { receipt, profile } = signedIn;
  const name = serviceKey(service);
  // A service with a chooser asks first; others go straight to their applier or to applyProfile.
  // If the chooser throws, the two assignments below do not run.
  if (choosers[name]) await choosers[name](integration, signedIn, ask);
  else (appliers[name] ?? applyProfile)(integration, profile.values ?? {}, receipt);
  integration.connectionFieldValues = { ...integration.connectionFieldValues, profile_id: profile.id ?? "" };
  // Set after the applier, so tokenInfo holds the receipt in the end. A page's own token remains
  // in the connection values as page_access_token.
  integration.tokenInfo = { ...integration.tokenInfo, accessToken: receipt, tokenType: "Bearer" };
}

const isConfirmed = async (text: string, title: string, confirmButtonText: string): Promise<boolean> => {
  const cancelButtonText = "Manter a atual";
  return agrees($confirm(text, { title, confirmButtonText, cancelButtonText, type: "warning" }));
};

export const isOtherWanted = ({ name }: IntegrationJson, profile: OAuthAccountJson): Promise<boolean> =>
  isConfirmed(
    `Você entrou como ${profile.name}, e não com a conta de "${name}". O que está programado passará a sair por ela. Trocar a conta?`,
    "Outra conta",
    "Trocar a conta",
  );

/** What is planned goes out by the page, and the store counts for the pixel or the property. */
export async function isOtherPageWanted(before: IntegrationJson, after: IntegrationJson): Promise<boolean> {
  // Reduces a connection to four ids, with an empty place for those it lacks, so page 12 gives
  // "12,,,". A change in any one of them makes the texts differ.
  const pageOf = ({ connectionFieldValues: kept = {} }: IntegrationJson) =>
    ["page_id", "pixel_id", "measurement_id", "linkedin_organization_id"].map((key) => kept[key] ?? "").join();
  // The same target needs no question and counts as agreed.
  if (pageOf(before) === pageOf(after)) return true;
  const text = `"${before.name}" passará a ser "${after.name}". O que usa esta conexão irá para lá. Trocar?`;
  return isConfirmed(text, "Outra escolha", "Trocar");
}
