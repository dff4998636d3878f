/**
 * Export of cases into a file with their messages, contacts and files, and import from it. An import rings for nobody, sends nothing and triggers
 * no automation.
 */
import {
  CaseFileService,
  CaseWithInteractionsSchema,
  type CaseFileContentJson,
  type CaseWithInteractionsJson,
} from "#schema/supportcenter/case/casefile_pb.js";
import type { CaseInteractionJson, CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { DepartmentSchema } from "#schema/supportcenter/department/department_pb.js";
import { WidgetConfigSchema } from "#schema/supportcenter/widget/widget_pb.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { statuses } from "../../../src/modules/supportcenter/shared/states.ts";
import { Context } from "../../core/context.ts";
import { pick } from "../../core/pick.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { members } from "../../core/notifications.ts";
import { inPortions } from "../../core/pieces.ts";
import { isObject, readMessage, type Json } from "../../core/protoJson.ts";
import { rule } from "../../core/rules.ts";
import { digest } from "../../core/digest.ts";
import { readContent, signedAddress } from "../files/shared/contents.ts";
import { filesOf } from "../files/shared/ownerFiles.ts";
import { casesOf, channelOf, isOpen, messageId, messagesOf, now, storeFiles } from "./cases.ts";
import { copiesOf, findVisitor, kindOf, knowAs, visitorFor, visitorsOf } from "./contacts.ts";
import { PROTOCOL } from "./inbound.ts";
import { listed } from "./listing.ts";
import { currentVisitorId } from "./shared/merged.ts";

/**
 * Written into each export and compared exactly on import, so raising it makes this code refuse
 * files exported before.
 */
const VERSION = "1";
/**
 * Limits the cases of one export and likewise the elements of one import, so that a full export
 * can be imported again.
 */
const MOST = 5000;
const service = CaseFileService.method;

/** The key of an exported case (company and case), by which an import recognises it in any installation. */
const keyOf = ({ orgId }: Context, { id, importKey }: CaseJson): string => importKey || `${orgId}:${id}`;

/**
 * Returns a copy without the named members; the record itself stays unchanged, which matters
 * because the export reuses one visitor for several cases.
 */
const without = <T extends object>(record: T, names: readonly (keyof T)[]): T =>
  Object.fromEntries(Object.entries(record).filter(([name]) => !names.includes(name as keyof T))) as T;

/** Technical data (delivery, devices, places), which are exported on request only. */
const technical: (keyof VisitorJson)[] = [
  "ip",
  "userAgent",
  "browser",
  "os",
  "device",
  "referrer",
  "utmSource",
  "utmMedium",
  "utmCampaign",
  "landingPage",
  "sessionPages",
  "currentPage",
  "currentPageTitle",
  "timezone",
];
/**
 * The import accepts `delivery_` keys but not `automation_` ones, so delivery data move to another
 * installation only if the export included metadata.
 */
const isTechnical = (key: string) => key.startsWith("delivery_") || key.startsWith("automation_");

function plainMessage({ channelMetadata = {}, ...message }: CaseInteractionJson): CaseInteractionJson {
  return {
    ...without(message, ["externalId"]),
    channelMetadata: Object.fromEntries(Object.entries(channelMetadata).filter(([key]) => !isTechnical(key))),
  };
}

const MEGABYTE = 1024 * 1024;
/** Most bytes of files in one case, since a case is imported in one request. */
const MOST_OF_CASE = 16 * MEGABYTE;
/**
 * Limit for the files of the whole export. Passing it refuses the export, while passing the limit
 * of a single case only leaves files out.
 */
const MOST_OF_FILES = 50 * MEGABYTE;

/** The files of a case with their content; beyond the limit only their names are exported. */
function contentsOf(context: Context, caseId: string): CaseFileContentJson[] {
  let sum = 0;
  return filesOf(context, caseId).flatMap(({ id = "", fileSize }) => {
    // The stored size is checked before the content is read. A file that doesn't fit is passed
    // over, but smaller ones after it can still fit: of 10, 8 and 5 MB the first and third are
    // taken, 15 MB in all.
    if (sum + Number(fileSize ?? 0) > MOST_OF_CASE) return [];
    // `readContent` wants the token that is part of a signed address. The base only serves to
    // parse the address and is never requested.
    const token = new URL(signedAddress(context, id), "http://local").searchParams.get("token")!;
    const { bytes } = readContent(context.store, id, token);
    sum += bytes.length;
    return { fileId: id, base64Content: Buffer.from(bytes).toString("base64") };
  });
}

// Exports the cases given by `ids`, or else those matching the filter. It counts before it reads
// anything, so an empty or too large selection is refused early, and then collects each case with
// its contact, messages and, on request, files. The whole result is built in memory and returned
// as base64.
rule(service.export, ({ format, filter = {}, ids = [], includeMetadata, includeFiles }, context) => {
  if (format && !["EXPORT_FORMAT_UNSPECIFIED", "EXPORT_FORMAT_JSON"].includes(format))
    throw invalid("Atendimentos são exportados em JSON.", "format");
  // Paging is dropped so that the file contains every match and the count below applies to the
  // same set.
  const { limit: _1, page: _2, skip: _3, ...rest } = filter;
  // With `ids` the filter is ignored, but `listed` applies in both cases, so naming an id doesn't
  // bring in a case that the list leaves out.
  const query = ids.length
    ? { ids, conditions: [listed] }
    : { ...rest, conditions: [...(filter.conditions ?? []), listed] };
  const count = casesOf(context).count(query);
  if (!count) throw invalid("Nenhum atendimento neste período. Escolha outro.", "filter");
  if (count > MOST)
    throw invalid(
      `São ${countText(count, "atendimento", "atendimentos")}: um arquivo leva até 5.000. Escolha um período menor.`,
      "filter",
    );
  const cases: CaseWithInteractionsJson[] = [];
  let left = 0;
  const visitors = new Map<string, VisitorJson | undefined>();
  let bytes = 0;
  for (const item of casesOf(context).iterate({ ...query, orderBy: [{ fieldName: "createdAt" }] })) {
    const { visitorId = "" } = item;
    // Contacts with several cases are read once. Asking `has` instead of testing the value also
    // remembers contacts that weren't found.
    if (!visitors.has(visitorId)) visitors.set(visitorId, visitorsOf(context).find(visitorId));
    const visitor = visitors.get(visitorId);
    const interactions = messagesOf(context).list({ match: { caseId: item.id }, orderBy: [{ fieldName: "id" }] });
    const hasFiles = includeFiles && interactions.some(({ attachments }) => attachments?.length);
    const files = hasFiles ? contentsOf(context, item.id!) : [];
    // Counts the files that `contentsOf` left out, for the notice at the end.
    if (hasFiles) left += filesOf(context, item.id!).length - files.length;
    // Four base64 characters stand for three bytes, so 8 characters count as 6. Padding makes the
    // estimate at most two bytes too high for each file.
    bytes += files.reduce((sum, { base64Content = "" }) => sum + base64Content.length * 0.75, 0);
    if (bytes > MOST_OF_FILES)
      throw invalid(
        "Os arquivos destas conversas passam de 50 MB. Escolha um período menor, ou exporte sem eles.",
        "includeFiles",
      );
    // `importKey` is set on every exported case. A case that was itself imported keeps its first
    // key, so it is recognised even after passing through several installations.
    cases.push({
      files,
      case: { ...item, importKey: keyOf(context, item) },
      interactions: includeMetadata ? interactions : interactions.map(plainMessage),
      visitor: visitor && (includeMetadata ? visitor : without(visitor, technical)),
    });
  }
  const fileContent = Buffer.from(JSON.stringify({ version: VERSION, cases })).toString("base64");
  // With `left` at 0 this is 0, and the spread below then adds no `missing` member.
  const missing =
    left &&
    `${countText(left, "arquivo ficou", "arquivos ficaram")} de fora: de cada atendimento vão até 16 MB. Baixe os outros na conversa.`;
  return {
    export: {
      fileName: `atendimentos-${now().slice(0, 10)}.json`,
      contentType: "application/json",
      fileContent,
      ...(missing && { missing }),
    },
  };
});

// --- Import

function casesIn(text: string): Json[] {
  let file: unknown;
  try {
    // JSON.parse fails on a byte order mark, which some editors put at the beginning of a file.
    file = JSON.parse(text.replace(/^\uFEFF/, ""));
  } catch {
    // Refused below.
  }
  if (!isObject(file) || !Array.isArray(file.cases))
    throw invalid("Este arquivo não é uma exportação de atendimentos.", "fileString");
  // The comparison is strict: a version written as the number 1 is refused, as is a missing one.
  if (file.version !== VERSION)
    throw invalid(
      `O arquivo tem a versão "${String(file.version ?? "")}", que este sistema não conhece.`,
      "fileString",
    );
  return file.cases;
}

/**
 * The type is tested too, because Date.parse turns other values into text first and could accept a
 * number.
 */
const isTime = (value: unknown): value is string => typeof value === "string" && Number.isFinite(Date.parse(value));

/** Checks an element of the file, and refuses what is no complete case. */
function checked(element: Json): CaseWithInteractionsJson & { case: CaseJson } {
  const {
    case: item,
    interactions = [],
    visitor,
    files,
  } = readMessage(CaseWithInteractionsSchema, element) as CaseWithInteractionsJson;
  // The messages begin in lower case because the import puts the name of the case before them, as
  // in "Atendimento #12: a situação não existe."
  if (!item || !isTime(item.createdAt)) throw invalid("falta o atendimento ou a data em que começou.");
  if (!statuses.some(({ name }) => name === item.status)) throw invalid("a situação não existe.");
  if (interactions.some(({ createdAt }) => !isTime(createdAt))) throw invalid("uma das mensagens está sem data.");
  return { case: item, interactions, visitor, files };
}

/** The import key; older files have none, so a hash of the content is used. */
const importKeyOf = ({ importKey, id, number }: CaseJson, element: Json): string =>
  importKey || `arquivo:${id || `${number ?? ""}-${digest(JSON.stringify(element)).slice(0, 24)}`}`;

/**
 * A key "a:7" read in company "a" is first looked up as the id 7, because cases created here
 * needn't have an `importKey`. Otherwise a case that was imported earlier with the same key
 * counts.
 */
function isHere(context: Context, key: string): boolean {
  const [org, id = ""] = key.split(":");
  return (
    (org === context.orgId && Boolean(casesOf(context).find(id))) ||
    casesOf(context).exists({ match: { importKey: key } })
  );
}

/**
 * Type of the records that map a contact's id in the file to the contact created for it here.
 */
const VISITOR = "supportcenter.ImportedVisitor";

/** What an import takes over of a contact. Merges and verifications of another installation don't count here. */
const facts = [
  "name",
  "email",
  "phone",
  "company",
  "description",
  "tags",
  "city",
  "region",
  "country",
  "language",
  "blocked",
  "skipTriageAndCsat",
  "customFields",
  "customData",
  "avatarUrl",
] as const satisfies (keyof VisitorJson)[];

/**
 * Leaves out undefined and empty values, so that spreading the result over a new contact doesn't
 * erase what that already has. A `false` stays. An avatar address is taken only if it begins with
 * https.
 */
function factsOf(given: VisitorJson, item: CaseJson): VisitorJson {
  const { avatarUrl = "" } = given;
  const own: VisitorJson = {
    ...Object.fromEntries(facts.map((name) => [name, given[name]])),
    name: given.name ?? item.visitorName,
    avatarUrl: avatarUrl.startsWith("https://") ? avatarUrl : "",
    lastActivity: item.lastActivityAt ?? item.createdAt,
  };
  return Object.fromEntries(Object.entries(own).filter(([, value]) => value !== undefined && value !== ""));
}

/** Finds the contact by one of his addresses or by an earlier imported case, or creates him. */
function contactOf(context: Context, given: VisitorJson = {}, item: CaseJson): VisitorJson {
  const { store, orgId } = context;
  // The id that the contact had where the file was made. It may be empty, in which case nothing is
  // looked up or remembered by it.
  const source = given.id || item.visitorId || "";
  const identities = (given.channelIdentities ?? []).filter(
    ({ channel, externalId }) => channel && channel !== "CHANNEL_UNSPECIFIED" && externalId,
  );
  const earlier = source ? store.get(VISITOR, orgId, source)?.data.visitorId : undefined;
  // Addresses count first, in the order of the file, then the contact made by an earlier import.
  // The former id itself comes last and matches when the file returns to the installation it came
  // from.
  const known =
    identities.map(({ channel, externalId }) => findVisitor(context, channel!, externalId!)).find(Boolean) ??
    visitorsOf(context).find(String(earlier ?? source));
  // The contact found may have been merged into another since, so the current one is looked up.
  const current = known && visitorsOf(context).find(currentVisitorId(context, known.id!));
  // A contact who is already here stays as he is; the facts in the file only fill in new ones.
  if (current) return current;
  const [first, ...others] = identities;
  const name = given.name ?? item.visitorName;
  // The first address creates the contact. The others are added to his record below and then
  // registered one by one with `knowAs`. Without an address only the kind of channel of the case
  // is known.
  const made = first
    ? visitorFor(context, { channel: first.channel!, address: first.externalId!, name })
    : visitorsOf(context).create({ channel: kindOf(item.channelOrigin), externalId: given.externalId });
  const visitor = visitorsOf(context).update(
    made.id!,
    { ...made, ...factsOf(given, item), channelIdentities: [...(made.channelIdentities ?? []), ...others] },
    { version: false },
  );
  for (const identity of others) knowAs(context, visitor.id!, identity);
  // Lets later cases of the same person find this contact even if the file gives no address for
  // him.
  if (source) store.put(VISITOR, orgId, { id: source, data: { visitorId: visitor.id! } });
  return visitor;
}

/** Which metadata of a message are imported: not those that refer to files, merges or rules of the other installation. */
const isFact = (key: string) =>
  /^(signal|forwarded|gif|shared_contact|pix|template|signed|spoken|automatic|ai_suggestion|auto_submitted|delivery_\w+|call_\w+)$/.test(
    key,
  );

/** Adds the names of files whose content was not exported to the message's text. */
const withNames = (content = "", attachments: CaseInteractionJson["attachments"] = []) =>
  [content, ...attachments.map(({ name }) => `[Arquivo não importado: ${name || "sem nome"}]`)]
    .filter(Boolean)
    .join("\n");

/** Members of a case that are imported as they are. */
const keptOfCase = [
  "title",
  "priority",
  "customFields",
  "tags",
  "channelOrigin",
  "createdAt",
  "firstResponseAt",
  "waitingSince",
  "resolvedAt",
  "closedAt",
  "lastVisitorMessageAt",
  "lastAnswerAt",
  "resolutionNote",
  "closeReason",
  "csatRating",
  "csatComment",
  "spam",
  "reopenCount",
  "interactionCount",
  "lastMessagePreview",
  "lastMessageChannel",
  "unreadCount",
  "origin",
  "botMessageCount",
  "botTokensUsed",
  "titleByAi",
  "handedOverAt",
] as const satisfies (keyof CaseJson)[];

/**
 * Copied unchanged. Members that contain ids, files or metadata are missing from this list on
 * purpose of the mapping in `storeMessage`, and a new member of that sort belongs there too.
 */
const keptOfMessage = [
  "authorType",
  "authorName",
  "createdAt",
  "editedAt",
  "channel",
  "channelName",
  "isBot",
  "isSystem",
  "isInternal",
  "deleted",
] as const satisfies (keyof CaseInteractionJson)[];

/** What an import needs to know of this company: users who don't work here are named without an id. */
interface Arrival {
  context: Context;
  visitor: VisitorJson;
  isMember: (id?: string) => boolean;
}

function storeCase({ context, visitor, isMember }: Arrival, item: CaseJson, importKey: string): CaseJson {
  const department = context.records(DepartmentSchema).find(item.departmentId ?? "");
  const channel = channelOf(context, item.channelId);
  // If the operator doesn't work here, id and name are both dropped and the case belongs to
  // nobody.
  const operator = isMember(item.operatorId) ? { operatorId: item.operatorId, operatorName: item.operatorName } : {};
  const joinedOperators = (item.joinedOperators ?? []).filter(({ id }) => isMember(id));
  // Numbers are given anew, since the old one may be taken here. The protocol that the customer
  // may know is kept if there is one.
  const number = casesOf(context).nextNumber("number");
  // The status of an open case follows from the operator: in service if he works here, otherwise
  // waiting, so that no case is in service without anyone. Finished cases keep their status.
  // Department, channels and widget are kept only if their ids exist in this company.
  return casesOf(context).create({
    ...pick(item, keptOfCase),
    lastActivityAt: item.lastActivityAt ?? item.createdAt,
    ...copiesOf(visitor),
    ...operator,
    joinedOperators,
    participantIds: [operator.operatorId, ...joinedOperators.map(({ id }) => id)].filter(Boolean) as string[],
    status: isOpen(item) ? (operator.operatorId ? "CASE_STATUS_IN_SERVICE" : "CASE_STATUS_WAITING") : item.status,
    number: String(number),
    protocol: item.protocol || PROTOCOL(number),
    departmentId: department?.id,
    departmentName: department?.name,
    channelId: channel?.id,
    integrationId: channel?.integrationId,
    channels: (item.channels ?? []).filter((id) => channelOf(context, id)),
    widgetConfigId: context.records(WidgetConfigSchema).find(item.widgetConfigId ?? "")?.id,
    importKey,
    importedAt: now(),
  });
}

/** Stores an imported message. `ids` maps the former message ids to the new ones, `contents` the former file ids to their contents. */
function storeMessage(
  { context, visitor, isMember }: Arrival,
  caseId: string,
  message: CaseInteractionJson,
  ids: ReadonlyMap<string, string>,
  contents: ReadonlyMap<string, string | undefined>,
): void {
  const { attachments = [], linkPreview, authorId } = message;
  // Undefined if the quoted message isn't in the file; the reply is then stored without a
  // reference.
  const quoted = ids.get(message.replyToInteractionId ?? "");
  // An attachment counts as brought only if its content isn't empty. The names of the others are
  // added to the text of the message.
  const brought = attachments.filter(({ fileId = "" }) => contents.get(fileId));
  // `stored` must have the same order as `brought`, because the transcriptions are matched by
  // position below.
  const stored = storeFiles(
    context,
    caseId,
    brought.map(({ fileId = "", name, contentType }) => ({ name, contentType, base64Content: contents.get(fileId) })),
  );
  const missing = attachments.filter((one) => !brought.includes(one));
  // The new id was chosen before any message was stored and is passed as the second argument, so
  // replies and the last message of the case can refer to it. A visitor's messages get the contact
  // found here as author; those of people who don't work here keep the name with an empty id.
  messagesOf(context).create(
    {
      ...pick(message, keptOfMessage),
      caseId,
      content: withNames(message.content, missing),
      authorId: message.authorType === "CASE_AUTHOR_TYPE_VISITOR" ? visitor.id : isMember(authorId) ? authorId : "",
      channelId: channelOf(context, message.channelId)?.id,
      attachments: stored.map((file, place) => ({ ...file, transcription: brought[place]!.transcription })),
      ...(quoted && {
        replyToInteractionId: quoted,
        replyPreview: { ...message.replyPreview, interactionId: quoted },
      }),
      ...(/^https?:\/\//i.test(linkPreview?.url ?? "") && { linkPreview: { ...linkPreview, imageFileId: "" } }),
      reactions: (message.reactions ?? []).map((reaction) => ({
        ...reaction,
        authorId: isMember(reaction.authorId) ? reaction.authorId : "",
      })),
      channelMetadata: Object.fromEntries(Object.entries(message.channelMetadata ?? {}).filter(([key]) => isFact(key))),
    },
    ids.get(message.id ?? ""),
  );
}

/** Links imported cases that were linked before, in whichever order they are imported. */
function linkCases(context: Context, kept: CaseJson, item: CaseJson, last: string | undefined): void {
  const { importKey = "" } = kept;
  // Replaces what follows the last colon of the key: for a case "a:7" linked to 9 it looks for
  // "a:9". A linked case that isn't imported yet is passed over, and sets the link on both sides
  // when its own turn comes.
  const links = (item.linkedCases ?? []).flatMap(
    ({ id = "" }) => casesOf(context).first({ match: { importKey: importKey.replace(/[^:]*$/, id) } }) ?? [],
  );
  const refTo = (one: CaseJson) => ({ id: one.id, number: one.number, channelOrigin: one.channelOrigin });
  const update = (one: CaseJson, more: CaseJson) =>
    casesOf(context).update(one.id!, { ...one, ...more }, { version: false });
  if (last || links.length) update(kept, { lastMessageInteractionId: last, linkedCases: links.map(refTo) });
  // The link is added to those that the other case already has, so several imports in a row don't
  // overwrite each other.
  for (const other of links) update(other, { linkedCases: [...(other.linkedCases ?? []), refTo(kept)] });
}

function store(
  { store: data, orgId }: Context,
  { case: item, interactions = [], visitor: given, files = [] }: CaseWithInteractionsJson & { case: CaseJson },
  importKey: string,
  team: ReadonlySet<string>,
): void {
  // Import as the system user: records of users get the current time as their date.
  const context = new Context(data, { orgId });
  // A missing or empty id is never a member, so unassigned cases stay unassigned.
  const isMember = (id?: string) => Boolean(id) && team.has(id!);
  // The order matters: the case copies data from the contact, the messages need the id of the
  // case, and linking needs the stored case with its key.
  const arrival: Arrival = { context, visitor: contactOf(context, given, item), isMember };
  const kept = storeCase(arrival, item, importKey);
  // All new ids are set before the first message is stored, so a reply finds its quoted message
  // wherever that stands in the file. They are made from the original time of each message.
  const ids = new Map(interactions.map(({ id = "", createdAt }) => [id, messageId(Date.parse(createdAt!))]));
  const contents = new Map(files.map(({ fileId = "", base64Content }) => [fileId, base64Content]));
  for (const message of interactions) storeMessage(arrival, kept.id!, message, ids, contents);
  linkCases(context, kept, item, ids.get(item.lastMessageInteractionId ?? ""));
}

/**
 * Limits the list of errors in the answer; `failed` still counts all of them.
 */
const MOST_ERRORS = 200;

// Imports cases from the text of a file, from `cases`, or from both together. Each element ends as
// imported, skipped or failed, so the three numbers add up to `total`, and a refused element
// doesn't stop the rest. With `validateOnly` the same work goes through `rehearse`, so a check
// meets the same refusals as an import.
rule(service.import, async ({ fileString = "", cases = [], validateOnly }, context) => {
  const elements = [...(fileString ? casesIn(fileString) : []), ...(cases as Json[])];
  if (!elements.length) throw invalid("O arquivo não tem atendimentos.", "fileString");
  if (elements.length > MOST) throw invalid("Importe até 5.000 atendimentos de uma vez.", "cases");
  // Read once for the whole import, as every operator, author and reaction is checked against it.
  const team = new Set(members(context).map(({ id = "" }) => id));
  const seen = new Set<string>();
  const errors: string[] = [];
  let [success, failed, skipped, place] = [0, 0, 0, 0];
  const take = (element: Json) => {
    place++;
    // Without a number the case is named by its position, counted from 1 over all elements.
    const name =
      isObject(element) && isObject(element.case) && element.case.number
        ? `Atendimento #${String(element.case.number)}`
        : `${place}º atendimento do arquivo`;
    try {
      const whole = checked(element);
      const key = importKeyOf(whole.case, element);
      // Skip merged cases: their messages are exported with the case into which they were merged.
      if (seen.has(key) || whole.case.mergedIntoCaseId || isHere(context, key)) return void skipped++;
      // Noted before the work begins, so a repetition of a case that failed counts as skipped and
      // isn't tried again.
      seen.add(key);
      const work = () => store(context, whole, key, team);
      if (validateOnly) context.rehearse(work);
      else context.transaction(work);
      success++;
    } catch (error) {
      // Only refusals become entries in the result. Any other error is passed on and ends the
      // import.
      if (!(error instanceof Refusal)) throw error;
      failed++;
      if (errors.length < MOST_ERRORS) errors.push(`${name}: ${error.message}`);
    }
  };
  // A rehearsal gets no transaction around its portions; an import runs each turn in one, in
  // addition to that of each case.
  await inPortions(elements, take, validateOnly ? undefined : (turn) => context.transaction(turn));
  // The number of imported cases is shown even if it is 0, the others only above 0, for example "3
  // atendimentos importados, 2 já estavam aqui, 1 com erro."
  const parts = [
    countText(success, "atendimento", "atendimentos") +
      (validateOnly
        ? success === 1
          ? " pode ser importado"
          : " podem ser importados"
        : success === 1
          ? " importado"
          : " importados"),
    ...(skipped ? [`${quantity(skipped)} já ${skipped === 1 ? "estava" : "estavam"} aqui`] : []),
    ...(failed ? [`${quantity(failed)} com erro`] : []),
  ];
  return {
    result: `${parts.join(", ")}.`,
    success: String(success),
    failed: String(failed),
    total: String(elements.length),
    skipped: String(skipped),
    errors,
  };
});

/**
 * Stands below its use, which works because the handler runs only after the module has loaded. It
 * writes 1200 as "1.200".
 */
const quantity = (count: number) => count.toLocaleString("pt-BR");
