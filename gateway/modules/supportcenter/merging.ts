/** Merges cases and contacts; it can be undone within a day. */
import {
  CaseMergeAuditSchema,
  type CaseMergeAuditJson,
  type MergeCaseRequestJson,
} from "#schema/supportcenter/case/merge_pb.js";
import type { CaseInteractionJson, CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { VisitorMergeAuditSchema, type VisitorMergeAuditJson } from "#schema/supportcenter/visitor/merge_pb.js";
import type {
  ChannelIdentityJson,
  CustomDataFieldJson,
  VisitorJson,
} from "#schema/supportcenter/visitor/visitor_pb.js";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { FileSchema } from "#schema/filemanager/filemanager_pb.js";
import { passFiles } from "../files/shared/ownerFiles.ts";
import {
  addLine,
  casesOf,
  changeCase,
  changeMessage,
  channelOf,
  conversationsOf,
  isOpen,
  lastOf,
  messagesOf,
  now,
  numberText,
  partsOf,
} from "./cases.ts";
import { copiesOf, copyToCases, visitorsOf } from "./contacts.ts";
import { forgetLinks } from "./crm/handOff.ts";
import { tellTeam } from "./events.ts";
import { newCase } from "./inbound.ts";
import { readMerged, startAssistant } from "./assistant.ts";
import { leaveUntaken, noTransfer, resume, silence, take } from "./routing.ts";
import { contactOf, isForCustomer } from "./shared/customerView.ts";

/**
 * Each audit stores its own end of the undo window as an ISO string in UTC, so the checks below
 * compare against the stored moment and not against the age of the audit.
 */
const DAY = 24 * 3_600_000;
const deadline = () => new Date(Date.now() + DAY).toISOString();

/**
 * Both undo functions call this before they change anything. Date.parse gives NaN for a missing
 * end date, and NaN < Date.now() is false, so an audit without an end date is let through.
 */
function demandWay(audit: { revertedAt?: string; revertWindowUntil?: string }): void {
  if (Date.parse(audit.revertWindowUntil ?? "") < Date.now())
    throw invalid("A mesclagem só pode ser desfeita nas 24 horas seguintes.", "auditId");
}

/** The last messages of a case, newest first, without notes, system lines, automatic messages and those that did not arrive. */
const recentOf = (context: Context, id: string): CaseInteractionJson[] =>
  messagesOf(context)
    .list({ match: { caseId: id }, orderBy: [{ fieldName: "id", direction: "DESC" }], limit: 100 })
    .filter(
      ({ isInternal, isSystem, channelMetadata }) =>
        !isInternal &&
        !isSystem &&
        channelMetadata?.automatic !== "true" &&
        channelMetadata?.delivery_status !== "FAILED",
    );

/** Works out again how long the customer has waited and how much is unread, after messages were moved. */
function renewTurn(context: Context, id: string): void {
  const item = casesOf(context).get(id);
  // Newest first, so the index of the first message that is not the customer's splits the list:
  // everything before it came after the last answer. With V5, V4, O3, V2 (V customer, O operator)
  // the index is 2 and V5 and V4 still wait. If nobody has answered, the index is -1 and slice(0,
  // undefined) takes the whole list.
  const recent = recentOf(context, id);
  const answer = recent.findIndex(({ authorType }) => authorType !== "CASE_AUTHOR_TYPE_VISITOR");
  const waiting = isOpen(item) ? recent.slice(0, answer < 0 ? undefined : answer) : [];
  // Math.min only lowers the count: messages that were already read stay read, and messages that
  // were moved away stop counting. For a closed case the waiting list is empty, so the count
  // becomes 0 and waitingSince is cleared.
  changeCase(context, id, {
    unreadCount: Math.min(item.unreadCount ?? 0, waiting.length),
    waitingSince: waiting.at(-1)?.createdAt,
  });
}

/** Reopens the case if messages still wait for an answer, such as those that were moved into it. Returns whether there are any. */
export function wake(context: Context, id: string): boolean {
  // This may set the unread count to 0 if the case is closed, so the case is read again after it
  // and the count is raised below.
  renewTurn(context, id);
  const item = casesOf(context).get(id);
  const recent = recentOf(context, id);
  const answer = recent.findIndex(({ authorType }) => authorType !== "CASE_AUTHOR_TYPE_VISITOR");
  const waiting = recent.slice(0, answer < 0 ? undefined : answer);
  if (!waiting.length) return false;
  const status = item.operatorId ? "CASE_STATUS_IN_SERVICE" : "CASE_STATUS_WAITING";
  // Status and closing dates are reset only if the case was closed; an open case keeps its status.
  // Math.max counts each waiting message as unread, even if it had been read in the case it came
  // from. The list runs from newest to oldest, so its last entry tells since when the customer
  // waits and its first when he last wrote.
  changeCase(context, id, {
    ...(!isOpen(item) && { status, resolvedAt: undefined, closedAt: undefined, csatAskedAt: undefined }),
    unreadCount: Math.max(item.unreadCount ?? 0, waiting.length),
    waitingSince: waiting.at(-1)!.createdAt,
    lastVisitorMessageAt: waiting[0]!.createdAt,
  });
  if (!item.operatorId) leaveUntaken(context, id, []);
  return true;
}

/**
 * The new caseId is written last and wins over one in `more`. The attached files change owner
 * together with the message, because linkAttachments gives out links only for files whose ownerId
 * is the case that was asked for; otherwise the attachments would stop opening. Files that no
 * longer exist are skipped.
 */
function moveMessage(context: Context, message: CaseInteractionJson, caseId: string, more: CaseInteractionJson): void {
  const files = context.records(FileSchema);
  messagesOf(context).update(message.id!, { ...message, ...more, caseId }, { version: false });
  for (const { fileId = "" } of message.attachments ?? []) {
    const file = files.find(fileId);
    if (file) files.update(fileId, { ...file, ownerId: caseId }, { version: false });
  }
}

/** Messages in the case since the merge that involve the customer and were not moved there from another case. */
const saidSince = (context: Context, caseId: string, since = ""): CaseInteractionJson[] =>
  messagesOf(context)
    .list({
      match: { caseId },
      conditions: [{ fieldName: "createdAt", operator: "GTE", value: since }],
      orderBy: [{ fieldName: "id" }],
    })
    .filter((message) => isForCustomer(message) && !message.mergedFromCaseId);

/**
 * Moves messages since the merge back to their own case, by contact, or by channel if both cases have the same one. Returns whether there were
 * any.
 */
function giveBackWords(
  context: Context,
  { targetCaseId = "", sourceCaseId = "", createdAt }: CaseMergeAuditJson,
  source: CaseJson[],
): boolean {
  // The caller must not have cleared mergedIntoCaseId of the source yet. The parts of the source
  // are taken out of those of the target, and what remains tells which contacts and channels the
  // target has without this merge.
  const came = new Set(source.map(({ id }) => id));
  const stayed = partsOf(context, casesOf(context).get(targetCaseId)).filter(({ id }) => !came.has(id));
  const contacts = (parts: CaseJson[]) => new Set(parts.map(({ visitorId = "" }) => visitorId));
  const channels = (parts: CaseJson[]) => new Set(parts.map(({ channelId = "" }) => channelId));
  const [theirs, others] = [contacts(source), contacts(stayed)];
  const [ways, otherWays] = [channels(source), channels(stayed)];
  // A message goes back if its contact belongs to the source alone. If both sides have the
  // contact, the channel decides: with the source on channel A and the target on B, a message on A
  // goes back and one on B stays. If both sides use A, nothing tells them apart and the message
  // stays.
  const isTheirs = (message: CaseInteractionJson) => {
    const id = contactOf(context, message);
    const { channelId = "" } = message;
    return theirs.has(id) && (!others.has(id) || (ways.has(channelId) && !otherWays.has(channelId)));
  };
  const words = saidSince(context, targetCaseId, createdAt as string).filter(isTheirs);
  for (const message of words) moveMessage(context, message, sourceCaseId, {});
  return words.length > 0;
}

/** Updates the last message that lists show of a case, after messages were moved. */
function renewLast(context: Context, id: string): CaseJson {
  // The count includes notes and messages that failed, but not system lines. The preview comes
  // from recentOf, which leaves notes and failed messages out. If that list is empty, the preview
  // and the last activity stay as they were.
  const messages = messagesOf(context);
  const [last] = recentOf(context, id);
  return changeCase(context, id, {
    interactionCount: messages.count({ match: { caseId: id, isSystem: false } }),
    ...(last && { ...lastOf(last), lastActivityAt: last.createdAt }),
  });
}

/**
 * Everything is checked before the transaction begins. `target` and `source` keep the values read
 * here, so the sums further down start from the state before the merge, while later steps that
 * need the current state read the case again.
 */
export function mergeCases(
  context: Context,
  { targetId = "", sourceId = "", reason = "", mergeVisitors }: MergeCaseRequestJson,
): CaseMergeAuditJson {
  const [target, source] = [casesOf(context).get(targetId), casesOf(context).get(sourceId)];
  if (targetId === sourceId) throw invalid("Escolha dois atendimentos diferentes.", "sourceId");
  for (const item of [target, source])
    if (item.mergedIntoCaseId) throw invalid(`O atendimento ${numberText(item)} já faz parte de outro.`, "sourceId");
  // Reopen the target if the merged case still waits for an answer.
  if (isOpen(source) && !isOpen(target)) {
    // Only an open source with a closed target is refused; the other three combinations pass. The
    // message proposes the opposite direction, in which the open case is the target.
    throw invalid(
      `O atendimento ${numberText(source)} está aberto, e ${numberText(target)} já foi encerrado. Abra ${numberText(source)} e mescle ${numberText(target)} nele.`,
      "sourceId",
    );
  }
  // `blocked` holds both contacts, whatever their state. The merge is refused if exactly one of
  // two different contacts is blocked: mergeVisitorsOf is called below without `unblock`, so the
  // block of one would pass to the joined contact.
  if (mergeVisitors) {
    const blocked = [target, source].map(({ visitorId = "" }) => visitorsOf(context).find(visitorId));
    const [one] = blocked.filter((visitor) => visitor?.blocked);
    if (one && source.visitorId !== target.visitorId && !blocked.every((visitor) => visitor?.blocked))
      throw invalid(
        `${one.name || "Um dos contatos"} está bloqueado. Desbloqueie o contato antes, ou mescle só os atendimentos.`,
        "mergeVisitors",
      );
  }
  return context.transaction(() => {
    silence(context, source);
    // Contacts are merged only if both cases have one and they differ. The id of this audit is
    // stored in the case's audit, so undoing the case merge also undoes the contact merge.
    const visitorAudit =
      mergeVisitors && source.visitorId && target.visitorId && source.visitorId !== target.visitorId
        ? mergeVisitorsOf(context, target.visitorId, source.visitorId)
        : undefined;
    let moved = 0;
    // A message that came from an earlier merge keeps its first origin. If C was merged into B and
    // B now goes into A, the messages of C still say C and only those of B get B; the undo needs
    // this to rebuild B with C inside it. System lines move too, but do not count as moved.
    for (const message of messagesOf(context).iterate({ match: { caseId: sourceId } })) {
      messagesOf(context).update(
        message.id!,
        { ...message, caseId: targetId, mergedFromCaseId: message.mergedFromCaseId || sourceId },
        { version: false },
      );
      if (!message.isSystem) moved++;
    }
    passFiles(context, sourceId, targetId);
    // The source's operator and those who had joined him, less those who already take part in the
    // target. The audit keeps the ids that were really added, so the undo removes just these and
    // leaves the target's own participants.
    const joined = [
      ...(source.operatorId ? [{ id: source.operatorId, name: source.operatorName }] : []),
      ...(source.joinedOperators ?? []),
    ];
    const news = joined.filter(({ id }) => !target.participantIds?.includes(id!));
    // The source stays as a record that points to the target. The pointer keeps it from being
    // merged a second time, and the undo clears it again.
    changeCase(context, sourceId, {
      ...noTransfer,
      mergedIntoCaseId: targetId,
      ringOperatorId: "",
      ringExpiresAt: undefined,
    });
    // ISO dates in the same format sort by time as plain text, so the first one is the longest
    // wait: 10:05 and 09:40 give 09:40. If neither case was waiting, the result is undefined.
    // Operators of a closed source do not join the target.
    changeCase(context, targetId, {
      unreadCount: (target.unreadCount ?? 0) + (source.unreadCount ?? 0),
      waitingSince: [target.waitingSince, source.waitingSince].filter(Boolean).sort()[0],
      joinedOperators: [...(target.joinedOperators ?? []), ...(isOpen(source) ? news : [])],
      linkedCases: (target.linkedCases ?? []).filter(({ id }) => id !== sourceId),
      channels: [...new Set([...(target.channels ?? []), ...(source.channels ?? [])])],
    });
    // Who talks with the customer goes on: no assistant answers beside him, and it rings for nobody else.
    if (isOpen(source) && source.operatorId && !target.operatorId)
      take(context, casesOf(context).get(targetId), { id: source.operatorId, name: source.operatorName! }, "");
    renewLast(context, targetId);
    // The audit is created before the line is added, because the line carries the audit's id.
    // revertCaseMerge finds the line again by merge_audit_id and empties its merge_until.
    const audit = context.records(CaseMergeAuditSchema).create({
      targetCaseId: targetId,
      sourceCaseId: sourceId,
      targetNumber: target.number,
      sourceNumber: source.number,
      reason,
      userId: context.user.id,
      userName: context.user.name,
      createdAt: now(),
      revertWindowUntil: deadline(),
      interactionsMigratedCount: moved,
      visitorMergeAuditId: visitorAudit?.id,
      joinedOperatorIds: isOpen(source) ? news.map(({ id }) => id!) : [],
    });
    addLine(
      context,
      casesOf(context).get(targetId),
      `${context.user.name} mesclou o atendimento ${numberText(source)} neste`,
      { merge_audit_id: audit.id!, merge_until: audit.revertWindowUntil! },
    );
    // It no longer rings for the merged one: whoever waits there is answered here.
    const { operatorId, botActive, waitingSince } = casesOf(context).get(targetId);
    // The case was read again just above, since the steps before may have given it an operator or
    // a waiting date. An active assistant goes first; without one, the case is left as untaken
    // only if no operator has it.
    if (waitingSince && botActive) readMerged(context, targetId);
    else if (waitingSince && !operatorId) leaveUntaken(context, targetId, []);
    return audit;
  });
}

/**
 * A second call returns without an error and changes nothing, even after the window has ended,
 * because revertedAt is checked before the deadline.
 */
export function revertCaseMerge(context: Context, auditId: string, reason = ""): void {
  const audits = context.records(CaseMergeAuditSchema);
  const audit = audits.get(auditId);
  if (audit.revertedAt) return;
  demandWay(audit);
  const { targetCaseId = "", sourceCaseId = "", visitorMergeAuditId } = audit;
  const target = casesOf(context).get(targetCaseId);
  // The messages are looked up below by the target's id. After a later merge they lie in yet
  // another case and would not be found, so merges must be undone from the last one backwards.
  if (target.mergedIntoCaseId)
    throw invalid(
      `O atendimento ${numberText(target)} foi mesclado em outro depois. Desfaça primeiro aquela mesclagem.`,
      "auditId",
    );
  context.transaction(() => {
    // The contacts are separated first, so that the parts read next carry their own contacts
    // again. giveBackWords compares these contacts; while they are joined, both sides would look
    // the same to it and it could go by channel only.
    if (visitorMergeAuditId) revertVisitorMerge(context, visitorMergeAuditId, reason);
    const own = partsOf(context, casesOf(context).get(sourceCaseId));
    // Only the source's own messages lose their origin. If C had been merged into the source
    // earlier, its messages come back still marked with C, so that older merge stays intact and
    // can be undone on its own.
    for (const { id: from } of own) {
      for (const message of messagesOf(context).iterate({ match: { caseId: targetCaseId, mergedFromCaseId: from } }))
        moveMessage(context, message, sourceCaseId, { mergedFromCaseId: from === sourceCaseId ? "" : from });
    }
    // Must run before mergedIntoCaseId is cleared and after the loop above: it handles only
    // messages without an origin, written in the target since the merge.
    const isNews = giveBackWords(context, audit, own);
    // Remove the undo button from the merge's line.
    const line = messagesOf(context)
      .list({ match: { caseId: targetCaseId, isSystem: true } })
      .find(({ channelMetadata }) => channelMetadata?.merge_audit_id === auditId);
    if (line) changeMessage(context, line, { channelMetadata: { ...line.channelMetadata, merge_until: "" } });
    changeCase(context, sourceCaseId, { mergedIntoCaseId: "" });
    changeCase(context, targetCaseId, {
      joinedOperators: (target.joinedOperators ?? []).filter(({ id }) => !audit.joinedOperatorIds?.includes(id!)),
    });
    // Both cases have gained or lost messages, so both previews are renewed. The target's unread
    // count can only go down here. The source is woken only if new messages came back with it;
    // otherwise it keeps the status it had when it was merged.
    for (const id of [sourceCaseId, targetCaseId]) renewLast(context, id);
    renewTurn(context, targetCaseId);
    if (isNews) wake(context, sourceCaseId);
    audits.update(auditId, { ...audit, revertedAt: now(), revertReason: reason });
    addLine(
      context,
      casesOf(context).get(targetCaseId),
      `${context.user.name} desfez a mesclagem com o atendimento #${audit.sourceNumber}`,
    );
    // The assistant takes the source up again if it was active there. If it was not, or does not
    // start, resume is used instead.
    const { botActive, botAgentId } = casesOf(context).get(sourceCaseId);
    if (!botActive || !startAssistant(context, { id: sourceCaseId }, botAgentId)) resume(context, sourceCaseId);
  });
}

/**
 * Entries without a key are compared by their title.
 */
const dataKey = ({ key, title }: CustomDataFieldJson) => key || title;

const identityKey = ({ channel, externalId }: ChannelIdentityJson) => `${channel} ${externalId}`;

/** The target contact, completed with the data that only the source has. */
function joined(target: VisitorJson, source: VisitorJson): VisitorJson {
  // A Map keeps the last value for a key, so the target's identities come second and win. Source
  // A, B and target B, C give A, B, C, with B as the target has it.
  const identities = new Map(
    [...(source.channelIdentities ?? []), ...(target.channelIdentities ?? [])].map((one) => [identityKey(one), one]),
  );
  // `||` treats an empty text like a missing value, so the source fills it in as well.
  const filled: Partial<VisitorJson> = {};
  for (const name of [
    "name",
    "email",
    "phone",
    "company",
    "description",
    "personId",
    "personName",
    "avatarUrl",
    "city",
    "region",
    "country",
  ] as const)
    filled[name] = target[name] || source[name];
  // emailVerified follows the address: if the source's address was taken over, its flag comes with
  // it. For customFields the later spread wins, so the target's values stay. In customData the
  // source adds only entries whose key or title the target lacks.
  return {
    ...target,
    ...filled,
    emailVerified: filled.email === target.email ? target.emailVerified : source.emailVerified,
    channelIdentities: [...identities.values()],
    tags: [...new Set([...(target.tags ?? []), ...(source.tags ?? [])])],
    customFields: { ...source.customFields, ...target.customFields },
    customData: [
      ...(target.customData ?? []),
      ...(source.customData ?? []).filter((one) => !target.customData?.some((own) => dataKey(own) === dataKey(one))),
    ],
  };
}

export function mergeVisitorsOf(
  context: Context,
  targetId: string,
  sourceId: string,
  { acknowledgedSignals = [], unblock = false }: { acknowledgedSignals?: string[]; unblock?: boolean } = {},
): VisitorMergeAuditJson {
  const visitors = visitorsOf(context);
  const [target, source] = [visitors.get(targetId), visitors.get(sourceId)];
  if (targetId === sourceId) throw invalid("Escolha dois contatos diferentes.", "sourceId");
  for (const visitor of [target, source])
    if (visitor.mergedIntoId) throw invalid(`"${visitor.name}" já faz parte de outro contato.`, "sourceId");
  return context.transaction(() => {
    // Listed before anything changes. Afterwards these cases carry the target's data like its own
    // cases, and the undo relies on the caseIds in the audit to know which ones to give back.
    const cases = casesOf(context).list({ match: { visitorId: sourceId } });
    const merged = visitors.update(targetId, {
      ...joined(target, source),
      // The block of either stays, unless the user has decided otherwise.
      blocked: !unblock && (target.blocked || source.blocked),
    });
    // The source keeps its own data and only gets the pointer. The undo reads it from here,
    // whereas the target, which is overwritten, is saved whole as targetBefore.
    const gone = visitors.update(sourceId, { ...source, mergedIntoId: targetId });
    for (const visitor of [gone, merged]) tellTeam(context, "visitor_updated", { visitor });
    for (const { id } of cases) changeCase(context, id!, copiesOf(merged));
    copyToCases(context, merged);
    return context.records(VisitorMergeAuditSchema).create({
      targetVisitorId: targetId,
      sourceVisitorId: sourceId,
      targetName: target.name,
      sourceName: source.name,
      userId: context.user.id,
      userName: context.user.name,
      createdAt: now(),
      revertWindowUntil: deadline(),
      casesMigratedCount: cases.length,
      acknowledgedSignals,
      caseIds: cases.map(({ id }) => id!),
      targetBefore: target,
      unblocked: unblock,
    });
  });
}

/** Adds a line about the merge, with its undo button, to the contacts' open conversations. */
export function tellVisitorMerge(context: Context, audit: VisitorMergeAuditJson): void {
  const { id = "", sourceName, targetVisitorId: visitorId, revertWindowUntil = "" } = audit;
  const all = conversationsOf(context, { visitorId });
  // If no conversation is open, only the first of the list gets the line, and a contact without
  // conversations gets none.
  const open = all.filter(isOpen);
  const isBlocked = visitorsOf(context).find(visitorId!)?.blocked;
  const outcome = isBlocked ? ". O contato está bloqueado: o que ele escreve não chega à equipe" : "";
  for (const item of open.length ? open : all.slice(0, 1))
    addLine(context, item, `${context.user.name} mesclou o contato ${sourceName || "sem nome"} neste${outcome}`, {
      visitor_merge_audit_id: id,
      merge_until: revertWindowUntil as string,
    });
}

/** Removes the undo button from the lines about a merge. */
function closeWayBack(context: Context, auditId: string, visitorIds: string[]): void {
  for (const item of casesOf(context).list({ match: { visitorId: visitorIds } }))
    for (const line of messagesOf(context).list({ match: { caseId: item.id, isSystem: true } })) {
      if (line.channelMetadata?.visitor_merge_audit_id !== auditId) continue;
      changeMessage(context, line, { channelMetadata: { ...line.channelMetadata, merge_until: "" } });
      addLine(context, item, `${context.user.name} separou de novo os dois contatos`);
    }
}

/**
 * Separates the conversations of two contacts after their merge was undone: new ones belong to who began them, and messages of the other contact
 * move to a conversation of his own.
 */
function partConversations(context: Context, both: [VisitorJson, VisitorJson], since: string): void {
  // `since` is the moment of the merge. Cases that are merged into another are left out, as their
  // messages lie in that other case.
  const ids = both.map(({ id }) => id!);
  const recent = casesOf(context).list({
    match: { visitorId: ids, mergedIntoCaseId: "" },
    conditions: [{ fieldName: "lastActivityAt", operator: "GTE", value: since }],
  });
  // Collected once for all the cases, before any message moves. Both loops below judge by this
  // state, so a message moved into another of these cases is not looked at twice.
  const said = new Map(recent.map(({ id = "" }) => [id, saidSince(context, id, since)]));
  // Only cases begun after the merge change hands, going by the contact of their first message. If
  // S, the merged contact, began one while it was kept under T, it goes to S; what T wrote there
  // is moved out by the second loop.
  for (const { id = "", createdAt = "", visitorId } of recent) {
    const [first] = said.get(id)!;
    const owner = first && createdAt > since && both.find((one) => one.id === contactOf(context, first));
    if (owner && owner.id !== visitorId) changeCase(context, id, copiesOf(owner));
  }
  for (const { id = "" } of recent) {
    // Read again, because the loop above may have given the case to the other contact, and `other`
    // depends on who has it now.
    const item = casesOf(context).get(id);
    const other = both.find((one) => one.id !== item.visitorId)!;
    const words = said.get(id)!.filter((message) => contactOf(context, message) === other.id);
    // Skip cases that an operator has merged himself: that merge has its own undo.
    if (!words.length || partsOf(context, item).some(({ visitorId }) => visitorId === other.id)) continue;
    const own = ownConversation(context, other, item, words[0]!);
    // Customer messages get the name and id of their real contact back. Answers from the team move
    // along but keep their author.
    for (const message of words)
      moveMessage(context, message, own.id!, {
        ...(message.authorType === "CASE_AUTHOR_TYPE_VISITOR" && {
          authorId: other.id,
          authorName: other.name || other.externalId,
        }),
      });
    // Previews come first, then the turn of the case that lost messages. The receiving
    // conversation is woken, because the messages moved into it may still wait for an answer.
    for (const changed of [id, own.id!]) renewLast(context, changed);
    renewTurn(context, id);
    wake(context, own.id!);
    resume(context, own.id!);
  }
}

/** The open conversation to which a contact's messages move; a new one is given to the same operator. */
function ownConversation(context: Context, visitor: VisitorJson, from: CaseJson, word: CaseInteractionJson): CaseJson {
  const { channelId, channel: channelOrigin } = word;
  // An open conversation on the same channel is reused, so messages from several cases can end up
  // together in one.
  const known = conversationsOf(context, { visitorId: visitor.id, channelId }).find(isOpen);
  if (known) return known;
  const { operatorId, operatorName, departmentId, departmentName } = from;
  return newCase(context, visitor, channelOf(context, channelId), {
    channelOrigin,
    operatorId,
    operatorName,
    departmentId,
    departmentName,
    status: operatorId ? "CASE_STATUS_IN_SERVICE" : "CASE_STATUS_WAITING",
  });
}

export function revertVisitorMerge(context: Context, auditId: string, reason = ""): void {
  const audits = context.records(VisitorMergeAuditSchema);
  const audit = audits.get(auditId);
  if (audit.revertedAt) return;
  demandWay(audit);
  const visitors = visitorsOf(context);
  const { targetVisitorId = "", sourceVisitorId = "", targetBefore: before = {}, caseIds = [] } = audit;
  const target = visitors.get(targetVisitorId);
  if (target.mergedIntoId)
    throw invalid("O contato foi mesclado em outro depois. Desfaça primeiro aquela mesclagem.", "auditId");
  context.transaction(() => {
    // The source record still has its own block from before the merge. The expected state is
    // "blocked if either was", or not blocked if the user chose so when merging. If T was free and
    // S blocked, the merge gave blocked: finding T free now means that somebody unblocked it, and
    // both become free. If it is still blocked, T becomes free and S stays blocked.
    const merged = visitors.get(sourceVisitorId);
    // If the merged contact was blocked or unblocked since the merge, that holds for both of them.
    const wasDecided = Boolean(target.blocked) !== Boolean(!audit.unblocked && (before.blocked || merged.blocked));
    const source = visitors.update(sourceVisitorId, {
      ...merged,
      mergedIntoId: "",
      blocked: wasDecided ? target.blocked : merged.blocked,
    });
    // An identity stays if the target had it before, or if the source does not have it, which
    // means it was added since. With A before, B from the source and C added later, A and C
    // remain. Tags follow the same rule.
    const leaving = new Set((source.channelIdentities ?? []).map(identityKey));
    const kept = new Set((before.channelIdentities ?? []).map(identityKey));
    // Keep what was changed since the merge, and remove only what the source contact had brought.
    const restored: VisitorJson = {
      ...target,
      channelIdentities: (target.channelIdentities ?? []).filter(
        (one) => kept.has(identityKey(one)) || !leaving.has(identityKey(one)),
      ),
    };
    restored.tags = (target.tags ?? []).filter((tag) => before.tags?.includes(tag) || !source.tags?.includes(tag));
    // findIndex gives 0 if the target had the entry before, 1 if only the source has it, and -1 if
    // neither does, so it was added since the merge. `< 1` keeps the first and the last of these
    // and drops what the source brought.
    restored.customData = (target.customData ?? []).filter(
      (one) =>
        [before, source].findIndex(({ customData }) => customData?.some((own) => dataKey(own) === dataKey(one))) < 1,
    );
    // A field the target did not have before is dropped only while it still holds the source's
    // value; one that was edited since the merge stays.
    restored.customFields = Object.fromEntries(
      Object.entries(target.customFields ?? {}).filter(
        ([key, value]) => before.customFields?.[key] !== undefined || source.customFields?.[key] !== value,
      ),
    );
    // A value equal to the source's is taken as brought by the merge and goes back to the earlier
    // one. An empty phone that became 555 through the merge is emptied again, but if someone has
    // since changed it to 777, it stays.
    for (const name of [
      "name",
      "email",
      "phone",
      "company",
      "description",
      "personId",
      "personName",
      "avatarUrl",
    ] as const) {
      if (target[name] === source[name]) restored[name] = before[name];
    }
    const stored = visitors.update(targetVisitorId, {
      ...restored,
      blocked: wasDecided ? target.blocked : before.blocked,
      emailVerified: restored.email === before.email ? before.emailVerified : target.emailVerified,
    });
    // Must come before partConversations, which decides by the contact each case carries. Cases
    // that no longer exist are skipped.
    for (const id of caseIds) if (casesOf(context).find(id)) changeCase(context, id, copiesOf(source));
    copyToCases(context, stored);
    partConversations(context, [stored, source], audit.createdAt as string);
    const both = [targetVisitorId, sourceVisitorId];
    // Listed only now, so that conversations just begun by partConversations are included.
    const cases = casesOf(context).list({ match: { visitorId: both } });
    forgetLinks(context, [...both, ...cases.map(({ id }) => id!)], audit.createdAt as string);
    for (const visitor of [stored, source]) tellTeam(context, "visitor_updated", { visitor });
    closeWayBack(context, auditId, [sourceVisitorId, targetVisitorId]);
    audits.update(auditId, { ...audit, revertedAt: now(), revertReason: reason });
  });
}
