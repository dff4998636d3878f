/*
 * Carries the operators' work on support cases to the server: lists, messages, assignment, AI
 * help, calls, merging and files. Most methods wrap one request and hand back the part of the
 * answer that callers need, with cases turned into grid rows by toRow where a list or form shows
 * them. Listing also refreshes the tab totals kept on the instance. Actions that must not happen
 * twice take a OnceKey from the caller, who reuses it for a retry. Methods that return an
 * interaction or a case give undefined when the answer holds none.
 */
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import type { OrderByJson } from "#schema/metadata/metadata_pb.js";
import { CaseAssistanceService as assistance } from "#schema/supportcenter/case/assistance_calls.js";
import { CaseService as calls } from "#schema/supportcenter/case/case_calls.js";
import { CaseCallService as phones } from "#schema/supportcenter/case/calls_calls.js";
import { CaseFileService as caseFiles } from "#schema/supportcenter/case/casefile_calls.js";
import type { ExportCasesRequestJson, ImportCasesRequestJson } from "#schema/supportcenter/case/casefile_pb.js";
import { CaseMergeService as merges } from "#schema/supportcenter/case/merge_calls.js";
import type {
  CaseAttachmentLinkJson,
  CaseInteractionJson,
  CaseJson,
  CaseReplyChannelJson,
  CreateCaseRequestJson,
} from "#schema/supportcenter/case/case_pb.js";
import { type FindFilter, BaseService, type ListParams, serverUrl } from "@/core/services/BaseService";
import type { OnceKey } from "@/core/services/once";
import { batchedAttachmentLoader } from "./attachments";
import { type CaseRow, statusLabel, toRow } from "./caseRow";
import { kindOfChannel } from "./channelKinds";
import { statuses } from "./states";

/** An AI takes longer than other calls. */
const THINKING = 90_000;

interface CaseListParams extends ListParams {
  advanced?: { conditions?: object[]; orConditions?: object[] };
  status?: number;
  operatorId?: string;
  departmentId?: string;
  channel?: number;
  unassigned?: boolean;
  queue?: string;
  orderBy?: OrderByJson[];
  visitorId?: string;
  personId?: string;
}

/**
 * The content may come as base64Content or data, and its type as contentType or format;
 * sendMessage brings both spellings together. size is not sent.
 */
interface OutgoingAttachment {
  name: string;
  contentType?: string;
  format?: string;
  base64Content?: string;
  data?: string;
  size?: number;
}

export interface OutgoingTemplate {
  templateName: string;
  templateLanguage?: string;
  templateParams?: string[];
}

/**
 * Drops what sets no filter: empty text, 0, false, null, undefined and empty lists. An empty
 * object stays. So { status: 0, queue: "a" } becomes { queue: "a" }, and a member for which 0 or
 * false has a meaning must not pass through here.
 */
const filled = (members: Record<string, unknown>) =>
  Object.fromEntries(
    Object.entries(members).filter(([, value]) => value && (!Array.isArray(value) || value.length > 0)),
  );

/** Conversations with customers, and everything that operators do in them. */
export class ChatService extends BaseService<CaseRow> {
  override resourceUrl = "/supportcenter/cases";
  override filterModule = "supportcenter.case";
  filtersModel = { main: "", status: 0, operatorId: "", departmentId: "" };
  /**
   * Overwritten by each crudList that succeeds, whatever it was filtered by; a failed one leaves
   * the former numbers.
   */
  tabTotals = { inbox: 0, mine: 0, mineUnread: 0, ai: 0, triage: 0 };
  totalCount = 0;

  /**
   * Static, so it exists before an instance is made; findFilters below reads it while the instance
   * is being set up.
   */
  static readonly statusOptions = statuses.map(({ value, text }) => ({ text, value }));

  override findGridColumns = [
    { caption: "Visitante", name: "visitorName", width: 200 },
    { caption: "Status", name: "statusLabel", sortBy: "status", width: 120 },
    { caption: "Operador", name: "operatorName", width: 150 },
    { caption: "Departamento", name: "departmentName", width: 150 },
    {
      caption: "Canal",
      name: "lastMessageChannel",
      width: 100,
      // A channel that kindOfChannel does not know gives an empty cell.
      customizeText: ({ value }: { value: unknown }) => kindOfChannel(value)?.label ?? "",
    },
    { caption: "Última mensagem", name: "lastMessagePreview", width: 250 },
    { caption: "Atualizado", name: "updatedAtFormatted", sortBy: "updatedAt", width: 160 },
  ];
  override findFilters: FindFilter[] = [
    { type: "textbox", width: "320px", label: "Buscar por visitante", name: "main" },
    {
      type: "combobox",
      label: "Status",
      name: "status",
      default: 0,
      options: [{ text: "Todos", value: 0 }, ...ChatService.statusOptions],
    },
  ];

  /**
   * Fetches the links for several files of a case in one request and returns them keyed by file
   * id. A file for which the server sent no link is missing from the result.
   */
  private readonly loadLinks = batchedAttachmentLoader<CaseAttachmentLinkJson>(async (caseId, fileIds) => {
    const { links = [] } = await this.call(calls.linkAttachments, { caseId, fileIds });
    return Object.fromEntries(links.map((link) => [link.fileId!, link]));
  });

  constructor() {
    super();
    // Has to follow super() and the field initialisers, so that the record starts as an empty case
    // and its members exist for forms.
    this.record = this.getModel();
  }

  override getModel(): CaseRow {
    const model = {
      id: "",
      visitorId: "",
      visitorName: "",
      visitorEmail: "",
      visitorPhone: "",
      personId: "",
      operatorId: "",
      operatorName: "",
      departmentId: "",
      departmentName: "",
      status: 1,
      channelOrigin: 0,
      priority: 0,
      tags: [],
      customFields: {},
      messageId: "",
      visitorMetadata: {},
      unreadCount: 0,
      interactionCount: 0,
      lastMessagePreview: "",
      lastMessageChannel: "",
      widgetConfigId: "",
    };
    // The cast covers members of CaseRow that this blank model does not set, so code that reads a
    // new record must not count on those.
    return model as unknown as CaseRow;
  }

  getStatusLabel(status: number): string {
    return statusLabel(status);
  }

  /**
   * Splits the parameters into the general filter and the members special to cases, which lie
   * beside it in the request. When advanced is given, conditions and orConditions are ignored,
   * since they only serve as its default.
   */
  override async crudList({
    main,
    ids,
    conditions,
    orConditions,
    advanced = { conditions, orConditions },
    limit,
    orderBy,
    status,
    operatorId,
    departmentId,
    channel,
    queue,
    visitorId,
    personId,
    unassigned,
  }: CaseListParams = {}): Promise<CaseRow[]> {
    const filter = filled({
      main,
      conditions: advanced.conditions,
      orConditions: advanced.orConditions,
      limit,
      orderBy,
      ids,
    });
    // unassigned is compared with true, so any other value becomes false and is left out. The
    // request can therefore ask for unassigned cases, but never for assigned ones only.
    const members = filled({
      status,
      operatorId,
      departmentId,
      channel,
      queue,
      visitorId,
      personId,
      unassigned: unassigned === true,
    });
    const answer = await this.call(calls.list, { filter, ...members });
    const { caseList = [], sameContactCounts = {} } = answer;
    const { inboxCount = 0, mineCount = 0, mineUnreadCount = 0, aiCount = 0, triageCount = 0, totalCount = 0 } = answer;
    // Number also takes counts that arrive as text, which is how protobuf's JSON writes 64-bit
    // integers.
    this.tabTotals = {
      inbox: Number(inboxCount),
      mine: Number(mineCount),
      mineUnread: Number(mineUnreadCount),
      ai: Number(aiCount),
      triage: Number(triageCount),
    };
    this.totalCount = Number(totalCount);
    // The counts of cases with the same contact come in a map by case id, apart from the list; a
    // case without an entry there gets 0.
    return caseList.map((item) => toRow(item, Number(sameContactCounts[item.id!] ?? 0)));
  }

  override async crudGet(id: string): Promise<CaseRow | undefined> {
    const answer = await this.call(calls.get, { id });
    // Without a case in the answer the result is undefined. toRow gets no count of same-contact
    // cases here, as it does in crudList.
    return answer.case && toRow(answer.case);
  }

  /** Sends a message; retries with the same idempotency key deliver it once. */
  async sendMessage(
    caseId: string,
    content: string,
    channel: number,
    attachments: readonly OutgoingAttachment[] = [],
    replyToInteractionId = "",
    template?: OutgoingTemplate | null,
    signWithName?: boolean,
    aiSuggestionUse = 0,
    asAssistant = false,
    channelId = "",
    once?: OnceKey,
    recipient = "",
  ): Promise<CaseInteractionJson | undefined> {
    // Uses || and not ??, so an empty contentType or base64Content also gives way to the other
    // spelling.
    const files = attachments.map(({ name, contentType, format, base64Content, data }) => ({
      name,
      contentType: contentType || format || "",
      base64Content: base64Content || data || "",
    }));
    // Optional members are left out when empty instead of being sent as blanks. signWithName is
    // tested by its type because false is a choice of its own and must be sent, whereas undefined
    // leaves the matter to the server. The template's members go together, and only if it has a
    // name.
    const request = {
      caseId,
      content,
      channel: channel as never,
      attachments: files,
      ...(replyToInteractionId && { replyToInteractionId }),
      ...(typeof signWithName === "boolean" && { signWithName }),
      ...(aiSuggestionUse && { aiSuggestionUse }),
      ...(asAssistant && { asAssistant }),
      ...(channelId && { channelId }),
      ...(recipient && { recipient }),
      ...(template?.templateName && {
        templateName: template.templateName,
        templateLanguage: template.templateLanguage || "pt_BR",
        templateParams: template.templateParams ?? [],
      }),
    };
    return (await this.call(calls.sendMessage, request, { once })).interaction;
  }

  async getMessages(caseId: string, { beforeId = "", limit = 0, markRead = false } = {}) {
    // A missing hasMore counts as false, so a caller that pages until it is false comes to an end.
    const { interactions = [], hasMore = false } = await this.call(
      calls.pageMessages,
      { caseId, beforeId, limit, markRead },
      { skipDedup: true },
    );
    return { interactions, hasMore };
  }

  /**
   * An arrow function held in a property, so it can be passed on by itself without losing this.
   * Requests go through loadLinks, which asks for several files together.
   */
  linkDoAnexo = (caseId: string, fileId: string): Promise<CaseAttachmentLinkJson> => this.loadLinks(caseId, fileId);

  async editMessage(caseId: string, interactionId: string, content: string) {
    return (await this.call(calls.editMessage, { caseId, interactionId, content })).interaction;
  }

  async deleteMessage(caseId: string, interactionId: string) {
    await this.call(calls.deleteMessage, { caseId, interactionId });
  }

  async reactToMessage(caseId: string, interactionId: string, emoji: string) {
    // Not joined with an equal request still under way, so the same emoji sent twice in quick
    // succession reaches the server twice.
    return (await this.call(calls.reactMessage, { caseId, interactionId, emoji }, { skipDedup: true })).interaction;
  }

  async transcribeMessageAudio(caseId: string, interactionId: string, attachmentId: string) {
    // Gives an empty string both for a missing attachment and for one without a transcription.
    return (
      (await this.call(calls.transcribeAudio, { caseId, interactionId, attachmentId }, { timeout: THINKING }))
        .attachment?.transcription ?? ""
    );
  }

  async addNote(caseId: string, content: string, once?: OnceKey) {
    return (await this.call(calls.addNote, { caseId, content }, { once })).interaction;
  }

  /** Refused when somebody else has it than the sender believes. */
  async assign(caseId: string, operatorId: string, expectedOperatorId = ""): Promise<CaseJson | undefined> {
    return (await this.call(calls.assign, { caseId, operatorId, expectedOperatorId })).case;
  }

  async transfer(
    caseId: string,
    { operatorId = "", departmentId = "" }: { operatorId?: string; departmentId?: string },
    reason = "",
    once?: OnceKey,
  ) {
    // The target may be an operator, a department or both; whichever is not named goes out as an
    // empty string.
    return (
      await this.call(
        calls.transfer,
        { caseId, targetOperatorId: operatorId, targetDepartmentId: departmentId, reason },
        { once },
      )
    ).case;
  }

  async cancelTransfer(caseId: string) {
    return (await this.call(calls.cancelTransfer, { caseId })).case;
  }

  async resolve(caseId: string, resolutionNote = "", once?: OnceKey, seenMessageId = "") {
    return (await this.call(calls.resolve, { caseId, resolutionNote, seenMessageId }, { once })).case;
  }

  async close(
    caseId: string,
    options: { closeReason?: string; spam?: boolean; block?: boolean; seenMessageId?: string } = {},
  ) {
    // The options are spread as given, so a member that the caller leaves out is not sent at all.
    return (await this.call(calls.close, { caseId, ...options })).case;
  }

  async reopen(caseId: string) {
    return (await this.call(calls.reopen, { caseId })).case;
  }

  async acceptRing(caseId: string) {
    return (await this.call(calls.acceptRing, { caseId })).case;
  }

  async rejectRing(caseId: string) {
    return (await this.call(calls.rejectRing, { caseId })).case;
  }

  async join(caseId: string) {
    return (await this.call(calls.join, { caseId })).case;
  }

  async leave(caseId: string) {
    return (await this.call(calls.leave, { caseId })).case;
  }

  async inviteOperator(caseId: string, operatorId: string) {
    return (await this.call(calls.inviteOperator, { caseId, operatorId })).case;
  }

  async removeOperator(caseId: string, operatorId: string) {
    return (await this.call(calls.removeOperator, { caseId, operatorId })).case;
  }

  // Requests to an AI are never joined (`skipDedup`), since each answer may differ.

  sugereRespostaIa(caseId: string, instrucao = "") {
    // Returns the whole answer, unlike resumeIa, which takes the text out of it.
    return this.call(assistance.suggestReply, { caseId, instrucao }, { skipDedup: true, timeout: THINKING });
  }

  async resumeIa(caseId: string, { excludeInternal = false } = {}) {
    return (
      (await this.call(assistance.summarize, { caseId, excludeInternal }, { skipDedup: true, timeout: THINKING }))
        .resumo ?? ""
    );
  }

  /** Stored at the agent, where they wait for review. */
  sugereLicoesIa(caseId: string) {
    return this.call(assistance.suggestLessons, { caseId }, { timeout: THINKING });
  }

  relatorio(reportName: string, filter: FilterJson = {}) {
    return this.call(assistance.report, { reportName, filter });
  }

  async sendTyping(caseId: string) {
    await this.call(calls.sendTyping, { caseId });
  }

  async deleteCase(id: string) {
    // hard is fixed to false, so callers of this method have no way to ask for a hard delete.
    await this.call(calls.delete, { id, hard: false });
  }

  async updateCaseTitle(id: string, title: string) {
    // The mask names title alone, so the other members, missing from this partial case, are not
    // meant as cleared.
    const item = await this.updateCase(id, { title }, ["title"]);
    return { id: item?.id, title: item?.title ?? "" };
  }

  /**
   * paths must name each member of item that is to be written, since the update mask tells the
   * server which ones count.
   */
  async updateCase(id: string, item: CaseJson, paths: string[]) {
    return (await this.call(calls.update, { id, case: item, updateMask: { paths } })).case;
  }

  async linkCases(caseId: string, linkedCaseId: string) {
    return (await this.call(calls.link, { caseId, linkedCaseId })).case;
  }

  async unlinkCases(caseId: string, linkedCaseId: string) {
    return (await this.call(calls.unlink, { caseId, linkedCaseId })).case;
  }

  async sameContactCases(caseId: string): Promise<CaseRow[]> {
    // toRow is wrapped on purpose: passed to map directly, it would receive the index as its
    // second argument, which crudList uses for the number of same-contact cases.
    return ((await this.call(calls.listSameContact, { caseId })).cases ?? []).map((item) => toRow(item));
  }

  async dismissSameContact(caseId: string, otherCaseId: string) {
    return (await this.call(calls.dismissSameContact, { caseId, otherCaseId })).case;
  }

  async replyChannels(caseId: string): Promise<CaseReplyChannelJson[]> {
    return (await this.call(calls.listReplyChannels, { caseId }, { skipDedup: true })).channels ?? [];
  }

  /** The approved texts of the channel's account, and whether nothing else gets through to the recipient. */
  async templatesFor(channelId: string, recipient: string) {
    // isLocked is false when the server does not say, so free text then counts as possible.
    const { templates = [], sentMessageLocked: isLocked = false } = await this.call(
      calls.listTemplates,
      { channelId, recipient },
      { skipDedup: true },
    );
    return { templates, isLocked };
  }

  async mergeCase(targetId: string, sourceId: string, reason = "", mergeVisitors = false, once?: OnceKey) {
    return this.call(merges.merge, { targetId, sourceId, reason, mergeVisitors }, { once });
  }

  /** Which cases went into this one. */
  async mergesInto(targetCaseId: string) {
    return (await this.call(merges.list, { targetCaseId })).caseMergeAuditList ?? [];
  }

  /** The whole address of a file's link. */
  fileAddress(link: string): string {
    // A path such as "/files/1" is completed by serverUrl; a link that does not begin with a slash
    // is returned unchanged.
    return link.startsWith("/") ? serverUrl(link) : link;
  }

  async revertMerge(auditId: string, reason = "") {
    // A missing success counts as false, so the result is true only when the server says so.
    return (await this.call(merges.revert, { auditId, reason })).success ?? false;
  }

  /** Opens a conversation towards a contact; an open one on the channel comes back instead. */
  async startCase(request: CreateCaseRequestJson, once?: OnceKey): Promise<{ item?: CaseRow; existing: boolean }> {
    const answer = await this.call(calls.create, request, { once });
    // Look at existing before treating item as new: it tells that the case was there already.
    return { item: answer.case && toRow(answer.case), existing: answer.existing ?? false };
  }

  /** "video" or "audio", with the visitor of a site. */
  async startCall(caseId: string, kind = "video", once?: OnceKey) {
    // Every kind other than "audio" starts a video call, an unknown word included.
    return this.call(
      phones.startCall,
      { caseId, kind: kind === "audio" ? "CALL_KIND_AUDIO" : "CALL_KIND_VIDEO" },
      { once },
    );
  }

  async acceptCall(caseId: string, callId: string, once?: OnceKey) {
    return this.call(phones.acceptCall, { caseId, callId }, { once });
  }

  async rejectCall(caseId: string, callId: string) {
    return (await this.call(phones.rejectCall, { caseId, callId })).interaction;
  }

  async endCall(caseId: string, callId: string, reason = "", isFarewell = false) {
    // isFarewell is an option of the call and no member of the request, so the server's method
    // does not receive it among its data.
    await this.call(phones.endCall, { caseId, callId, reason }, { isFarewell });
  }

  async callSignal(caseId: string, callId: string, signal: string) {
    // Equal signals sent close together each go out by themselves, as joining them would lose one.
    await this.call(phones.callSignal, { caseId, callId, signal }, { skipDedup: true });
  }

  async startPhoneCall(phone: string, sdp: string, caseId = "", once?: OnceKey) {
    return this.call(phones.startPhoneCall, { phone, sdp, caseId }, { once });
  }

  async answerPhoneCall(caseId: string, callId: string, sdp: string, once?: OnceKey) {
    return this.call(phones.answerPhoneCall, { caseId, callId, sdp }, { once });
  }

  /** A call made with a telephone of one's own. */
  async logPhoneCall(caseId: string, phone: string, app: "WHATSAPP" | "CELL_PHONE", once?: OnceKey) {
    // The app completes the name of the enum value: "CELL_PHONE" is sent as
    // PHONE_CALL_APP_CELL_PHONE.
    return (await this.call(phones.logPhoneCall, { caseId, phone, app: `PHONE_CALL_APP_${app}` }, { once }))
      .interaction;
  }

  async dismissSuspect(caseId: string) {
    return (await this.call(phones.dismissSuspect, { caseId })).case;
  }

  /** A year of conversations takes its time. */
  async exportCases(request: ExportCasesRequestJson) {
    // format stands before the spread, so it is a default that the request can replace. An answer
    // without an export gives {}.
    return (
      (await this.call(caseFiles.export, { format: "EXPORT_FORMAT_JSON", ...request }, { timeout: 120_000 })).export ??
      {}
    );
  }

  /** Cases that are here already are skipped, so the same file may be sent again. */
  async importCases(request: ImportCasesRequestJson) {
    // Not joined with an equal request, so each call is an import of its own, with its own counts.
    const {
      result = "",
      errors = [],
      success,
      failed,
      total,
      skipped,
    } = await this.call(caseFiles.import, request, { timeout: 120_000, skipDedup: true });
    // These are the members that Outcome in dashboard/caseFiles.ts asks for, so the results of
    // several portions can be added up by joined. Counts that are missing become 0.
    return {
      result,
      errors,
      success: Number(success ?? 0),
      failed: Number(failed ?? 0),
      total: Number(total ?? 0),
      skipped: Number(skipped ?? 0),
    };
  }
}
