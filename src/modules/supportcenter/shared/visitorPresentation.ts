/** What the screens say of visitors. */
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { formatDatetime } from "@/core/format/dates";
import { countText } from "@/core/format/numbers";
import { initials } from "@/core/kit/media/picture";
import { kindOfChannel } from "./channelKinds";
import { presencaVisitantes } from "./visitorPresence";

interface VisitorOptions {
  /**
   * Milliseconds since 1970. Without it, each function reads the clock itself.
   */
  now?: number;
  searchTerm?: string;
  /** 0: all; 1: on the site now; else a status. */
  status?: number;
  /**
   * Receives the case number as text, so that long numbers keep their digits.
   */
  formatCaseNumber?: (number: string) => string;
  /**
   * By `widgetConfigId`; without a name here, the kind of channel is shown.
   */
  widgetNames?: Record<string, string>;
}

const MINUTE = 60_000;
/**
 * Serves two rules: the silence that makes a visitor idle, and the stay that makes one hot.
 */
const IDLE = 5 * MINUTE;
const HOT_PAGES = 5;

/**
 * The position of a name is its number, so the order must not change.
 */
const statuses = ["VISITOR_STATUS_UNSPECIFIED", "VISITOR_STATUS_ONLINE", "VISITOR_STATUS_OFFLINE"];
/**
 * Has names and numbers as keys, because a visitor's status can come in either form.
 */
const statusLabels: Record<string, string> = {
  VISITOR_STATUS_ONLINE: "No site",
  VISITOR_STATUS_OFFLINE: "Fora do site",
  1: "No site",
  2: "Fora do site",
};
/**
 * Positions count here too: they are the keys of `known` in `origemDoTrafego`.
 */
const sources = [
  "TRAFFIC_SOURCE_UNSPECIFIED",
  "TRAFFIC_SOURCE_SEARCH",
  "TRAFFIC_SOURCE_ADVERTISEMENT",
  "TRAFFIC_SOURCE_REFERRAL",
  "TRAFFIC_SOURCE_EMAIL",
  "TRAFFIC_SOURCE_DIRECT",
];
/**
 * A number passes unchecked, so 9 stays 9. An unknown name or a missing value is not found and
 * becomes 0 instead of -1.
 */
const numberIn = (names: string[], value: unknown): number =>
  typeof value === "number" ? value : Math.max(0, names.indexOf(String(value)));

/**
 * Missing and unreadable dates become 0, which the callers take as "no time known".
 */
const timeOf = (value?: string): number => Date.parse(value ?? "") || 0;
/**
 * Undefined when the start is unknown, which `stayText` shows as a dash. A start later than the
 * end, as when clocks differ, gives 0 and not a negative stay.
 */
const secondsSince = (start: number, end: number): number | undefined =>
  start ? Math.max(0, Math.floor((end - start) / 1000)) : undefined;

/** "40 s", "12 min", "2 h 05 min" */
export function stayText(seconds?: number): string {
  if (seconds === undefined) return "—";
  if (seconds < 60) return `${seconds} s`;
  const minutes = Math.floor(seconds / 60);
  // 3900 seconds are 65 minutes and give "1 h 05 min".
  return minutes < 60 ? `${minutes} min` : `${Math.floor(minutes / 60)} h ${String(minutes % 60).padStart(2, "0")} min`;
}

/** The address as people read it. */
function shortAddress(address = ""): string {
  if (!URL.canParse(address)) return address;
  const { hostname, pathname } = new URL(address);
  return `${hostname.replace(/^www\./, "")}${pathname === "/" ? "" : pathname}`;
}

/** Nothing but web addresses may become links: sites tell them. */
export const linkOf = (address = ""): string => (/^https?:\/\//i.test(address) ? address : "");

/**
 * The live set alone decides; the stored status plays no part.
 */
export const estaOnline = ({ id = "" }: VisitorJson): boolean => presencaVisitantes.online.has(id);
export const emConversa = ({ openCaseId }: VisitorJson): boolean => Boolean(openCaseId);
export const visitanteConhecido = ({ name, email, personId }: VisitorJson): boolean =>
  Boolean(name || email || personId);
export const inicioDaSessao = ({ sessionStartedAt }: VisitorJson): string | undefined => sessionStartedAt;

/**
 * A stored "online" without a live presence is out of date and counts as 2, offline. Other stored
 * values stay, including 0 for an unknown one.
 */
export function statusEfetivo(visitor: VisitorJson): number {
  if (estaOnline(visitor)) return 1;
  const stored = numberIn(statuses, visitor.status);
  return stored === 1 ? 2 : stored;
}

/**
 * Hot means five pages in the session or five minutes on the site. For someone who left, the stay
 * ends at the last activity; if that is unknown, the difference is negative and only the pages can
 * count.
 */
export function visitanteQuente(visitor: VisitorJson, { now = Date.now() }: VisitorOptions = {}): boolean {
  const start = timeOf(inicioDaSessao(visitor));
  return (
    (visitor.sessionPages?.length ?? 0) >= HOT_PAGES ||
    (start > 0 && (estaOnline(visitor) ? now : timeOf(visitor.lastActivity)) - start >= IDLE)
  );
}

/**
 * The operator in charge comes first, then those who joined. Entries without a name are dropped,
 * so the list can be empty although an operator is set.
 */
export const atendentesDoVisitante = ({
  openCaseOperatorId,
  openCaseOperatorName = "",
  openCaseJoinedOperators = [],
}: VisitorJson): { name: string }[] =>
  [
    ...(openCaseOperatorId ? [{ name: openCaseOperatorName }] : []),
    ...openCaseJoinedOperators.map(({ name = "" }) => ({ name })),
  ].filter(({ name }) => name);

export function origemDoTrafego({ trafficSource, trafficSourceName = "", utmCampaign = "" }: VisitorJson): {
  kind: string;
  label: string;
  sub: string;
} {
  const value = numberIn(sources, trafficSource);
  // Built on each call because the labels depend on the visitor: a source's own name replaces the
  // general word, and a campaign goes into the second line for advertisements and e-mail.
  const known: Record<number, [kind: string, label: string, sub: string]> = {
    1: ["busca", trafficSourceName || "Busca", "Busca orgânica"],
    2: ["anuncio", trafficSourceName || "Anúncio", utmCampaign ? `Anúncio · ${utmCampaign}` : "Anúncio"],
    3: ["indicacao", trafficSourceName || "Indicação", "Indicação"],
    4: ["email", "E-mail", utmCampaign || "Campanha de e-mail"],
    5: ["direto", "Direto", "Digitou o endereço"],
  };
  const [kind, label, sub] = known[value] ?? ["", "—", ""];
  return { kind, label, sub };
}

interface VisitorState {
  kind: "conversa" | "saiu" | "segundo-plano" | "convite" | "ocioso" | "navegando";
  label: string;
  /**
   * Set only in a conversation, and empty there if the case has no number yet.
   */
  caseNumber?: string;
}

/**
 * The first condition that holds wins, so the order is the rule. An open case counts even after
 * the visitor left; the checks after the presence check can rely on the visitor being online.
 */
export function estadoDoVisitante(
  visitor: VisitorJson,
  { now = Date.now(), formatCaseNumber = String }: VisitorOptions = {},
): VisitorState {
  const {
    openCaseNumber = "0",
    pageHidden,
    inviteShownAt,
    sessionStartedAt,
    lastInteractionAt,
    lastActivity,
  } = visitor;
  if (emConversa(visitor)) {
    // `Number` only tests for "0" or unreadable text; the original text is what gets formatted, so
    // no digits are lost.
    const caseNumber = Number(openCaseNumber) ? formatCaseNumber(openCaseNumber) : "";
    return { kind: "conversa", label: caseNumber ? `Em conversa · #${caseNumber}` : "Em conversa", caseNumber };
  }
  if (!estaOnline(visitor)) return { kind: "saiu", label: "Saiu do site" };
  if (pageHidden) return { kind: "segundo-plano", label: "Em segundo plano" };
  // An invitation from before this session belongs to an earlier visit and is ignored. If the
  // session start is unknown, any invitation counts.
  if (inviteShownAt && (!sessionStartedAt || timeOf(inviteShownAt) >= timeOf(sessionStartedAt)))
    return { kind: "convite", label: "Convite enviado" };
  // Idleness is the gap between the last sign of the page and the last act of the person, while
  // the label counts up to now. With an interaction 7.5 minutes ago and activity just now, the gap
  // passes five minutes and the label says 7.
  if (lastInteractionAt && lastActivity && timeOf(lastActivity) - timeOf(lastInteractionAt) >= IDLE) {
    return { kind: "ocioso", label: `Ocioso há ${Math.floor((now - timeOf(lastInteractionAt)) / MINUTE)} min` };
  }
  return { kind: "navegando", label: "Navegando" };
}

/**
 * Typed by the kinds of state, so a new kind does not compile until it has a hint.
 */
const hints: Record<VisitorState["kind"], string> = {
  conversa: "Tem um atendimento aberto",
  saiu: "Não está em nenhuma página do site",
  "segundo-plano": "A página está aberta, mas ele olha outra coisa",
  convite: "O chat já ofereceu ajuda nesta visita",
  ocioso: "A página está aberta, sem movimento",
  navegando: "Está olhando o site agora",
};

export function resumoVisitantes(list: readonly VisitorJson[] | undefined, { now = Date.now() }: VisitorOptions = {}) {
  // All figures below concern only visitors who are online. Anything but an array counts as an
  // empty list.
  const online = (Array.isArray(list) ? (list as VisitorJson[]) : []).filter(estaOnline);
  const talking = online.filter(emConversa);
  // Visitors without a known session start are left out, since counting them as 0 seconds would
  // pull the average down.
  const stays = online.flatMap((visitor) => secondsSince(timeOf(inicioDaSessao(visitor)), now) ?? []);
  // Operators are counted by distinct id, as one may serve several visitors. The average is null
  // without stays, which avoids a division by zero.
  return {
    online: online.length,
    identified: online.filter(visitanteConhecido).length,
    hot: online.filter((visitor) => visitanteQuente(visitor, { now })).length,
    withoutCase: online.length - talking.length,
    inConversation: talking.length,
    operators: new Set(talking.map(({ openCaseOperatorId }) => openCaseOperatorId).filter(Boolean)).size,
    avgSiteSeconds: stays.length ? Math.round(stays.reduce((sum, seconds) => sum + seconds, 0) / stays.length) : null,
  };
}

/**
 * Uses `||` so that empty texts give way too. The trim removes the space that remains when there
 * is no id either.
 */
const displayName = ({ name, email, city, externalId, id = "" }: VisitorJson) =>
  name || email || city || externalId || `Visitante ${id.slice(0, 8)}`.trim();

export function detalhesDoVisitante(visitor: VisitorJson, options: VisitorOptions = {}) {
  const { now = Date.now(), widgetNames = {} } = options;
  const { sessionPages = [], utmCampaign, utmMedium, visitCount = 0, conversationCount = 0 } = visitor;
  const online = estaOnline(visitor);
  const session = timeOf(inicioDaSessao(visitor));
  // The current page began with the last entry of the session; without a usable one, the session
  // start stands in.
  const page = timeOf(sessionPages.at(-1)?.startedAt) || session;
  const state = estadoDoVisitante(visitor, options);
  const source = origemDoTrafego(visitor);
  const attendants = atendentesDoVisitante(visitor);
  // Whoever has left is on no page, so the time becomes a dash.
  const pageTimeText = stayText(online ? secondsSince(page, now) : undefined);
  return {
    online,
    initials: initials(displayName(visitor)),
    known: visitanteConhecido(visitor),
    hot: visitanteQuente(visitor, options),
    place: [visitor.city, visitor.region].filter(Boolean).join(", "),
    deviceLabel: [visitor.browser, visitor.os || visitor.device].filter(Boolean).join(" · "),
    statusKind: state.kind,
    statusText: state.label,
    statusHint: hints[state.kind],
    caseNumber: state.caseNumber ?? "",
    attendants,
    attendantsText: emConversa(visitor) ? attendants.map(({ name }) => name).join(", ") || "Aguardando operador" : "",
    siteTimeText: stayText(secondsSince(session, online ? now : timeOf(visitor.lastActivity))),
    pageTimeText,
    pageLine: online ? `Nesta página há ${pageTimeText}` : "Página de saída",
    pageTitle: visitor.currentPageTitle || shortAddress(visitor.currentPage) || "—",
    pagePath: shortAddress(visitor.currentPage),
    channelName: widgetNames[visitor.widgetConfigId ?? ""] || kindOfChannel(visitor.channel)?.label || "—",
    sourceKind: source.kind,
    sourceLabel: source.label,
    sourceSub: source.sub,
    campaignLabel: utmCampaign ? `${utmCampaign}${utmMedium ? ` (${utmMedium})` : ""}` : "—",
    referrerLabel: shortAddress(visitor.referrer) || "—",
    historyLabel: [
      countText(visitCount, "visita", "visitas"),
      countText(conversationCount, "conversa", "conversas"),
    ].join(" · "),
    trail: sessionPages.map(({ url = "", title, startedAt }, index) => {
      // A page ends when the next one begins: from 12:00 to 12:03 makes "3 min". The last page has
      // no successor, so it runs until now if the visitor is still there, else until the last
      // activity.
      const end = sessionPages[index + 1]?.startedAt;
      const isHere = online && index === sessionPages.length - 1;
      return {
        url: linkOf(url),
        title: title || shortAddress(url),
        at: formatDatetime(startedAt, "HH:mm"),
        stay: stayText(
          secondsSince(timeOf(startedAt), end ? timeOf(end) : isHere ? now : timeOf(visitor.lastActivity)),
        ),
        isHere,
      };
    }),
    canStart: !emConversa(visitor) && state.kind !== "convite" && !visitor.blocked,
  };
}

/**
 * Adds the texts of lists and details to the visitor's own fields. The raw fields are spread
 * first, so that prepared values of the same name replace them, such as `conversationCount` as a
 * number.
 */
export function apresentaVisitante(visitor: VisitorJson, options: VisitorOptions = {}) {
  const { now = Date.now() } = options;
  // Takes the best known beginning of the current page, from the session's last page down to the
  // creation of the record. It also stands in for the session start in `siteDurationLabel`.
  const page =
    timeOf(visitor.sessionPages?.at(-1)?.startedAt) ||
    timeOf(visitor.basicFields?.updatedAt) ||
    timeOf(visitor.lastActivity) ||
    timeOf(visitor.createdAt);
  const effective = statusEfetivo(visitor);
  // Keeps the form in which the status came: a name looks up a name, and a number or a missing
  // status uses the number. If nothing is known, the label is "-".
  const key =
    typeof visitor.status === "string" ? (statuses[effective] ?? visitor.status) : effective || visitor.status;
  return {
    ...visitor,
    displayName: displayName(visitor),
    currentPageDisplay: visitor.currentPageTitle || visitor.currentPage || "-",
    currentPageLink: linkOf(visitor.currentPage),
    pageDurationLabel: stayText(secondsSince(page, now)),
    siteDurationLabel: stayText(secondsSince(timeOf(visitor.sessionStartedAt) || page, now)),
    isOnlineNow: estaOnline(visitor),
    statusLabel: statusLabels[key ?? ""] ?? (key ? String(key) : "-"),
    channelLabel: kindOfChannel(visitor.channel)?.label ?? "-",
    conversationCount: Number(visitor.conversationCount ?? 0),
    lastActivityDisplay: formatDatetime(visitor.lastActivity, "DD/MM/YYYY HH:mm"),
    ...detalhesDoVisitante(visitor, options),
  };
}

export type ShownVisitor = ReturnType<typeof apresentaVisitante>;

/**
 * Returns the records it was given, in their order, not the presented ones. Status and search term
 * must both fit; an empty term fits everyone.
 */
export function filtraVisitantes<One extends VisitorJson>(
  list: readonly One[] | undefined,
  options: VisitorOptions = {},
): One[] {
  const term = String(options.searchTerm ?? "")
    .trim()
    .toLowerCase();
  // Missing or unreadable values become 0 and filter nothing.
  const status = Number(options.status) || 0;
  return (Array.isArray(list) ? (list as One[]) : []).filter((visitor) => {
    // Status 1 asks the live set; a higher one is compared with the effective status, so 2 also
    // finds visitors who are still stored as online but have left.
    if (status === 1 ? !estaOnline(visitor) : status > 1 && statusEfetivo(visitor) !== status) return false;
    // Searches what the screen shows, so a visitor without a name is found by "visitante" and the
    // start of the id.
    const { displayName: name, currentPageDisplay } = apresentaVisitante(visitor, options);
    return (
      !term ||
      [name, currentPageDisplay, visitor.email, visitor.externalId, visitor.currentPage]
        .filter(Boolean)
        .join(" ")
        .toLowerCase()
        .includes(term)
    );
  });
}
