/** Approval requests: who asks, who may decide, and the decision. */
import {
  type ApprovalJson,
  ApprovalSchema,
  ApprovalService,
  type OpenConsentResponseJson,
} from "#schema/approval/approval_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { channelAddress } from "../../../src/core/realtime/channels.ts";
import { approvalKinds, isExpired, wordOf, type ApprovalKind, type Measures, type Word } from "./shared/approvals.ts";
import { isWithinPace } from "../../core/access/attempts.ts";
import { linkEnded, makeLink, openLink } from "../../core/access/links.ts";
import { Context } from "../../core/context.ts";
import { forbidden, invalid, notFound } from "../../core/errors.ts";
import { demandReadable } from "../../core/guards.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { permissionCatalog } from "../../core/permissions.ts";
import { changeNotices, defineEvent, members, notify } from "../../core/notifications.ts";
import { greeting, sendMail } from "../../core/outbox.ts";
import { publish } from "../../core/realtime.ts";
import { rule } from "../../core/rules.ts";
import { authorOf, greetingName, provenAddress } from "../people/shared/contacts.ts";

const HOUR = 60 * 60 * 1000;
const validFor = (type = "") => (approvalKinds.get(type)?.hours ?? 1) * HOUR;
/** Most characters of a text in a request. */
const MAX_TEXT = 1000;

const asked = defineEvent({
  key: "liberacao.pedido",
  name: "Pedidos de liberação",
  description: "Alguém da equipe precisa da sua liberação para continuar",
  group: "sistema",
});
const decided = defineEvent({
  key: "liberacao.decisao",
  name: "Decisões de liberação",
  description: "Uma liberação que você pediu foi concedida ou recusada",
  group: "sistema",
});

const records = (context: Context) => context.records(ApprovalSchema);
const isPending = (approval: ApprovalJson) => approval.status === "STATUS_PENDING" && !isExpired(approval);
const isOwn = (context: Context, { userId }: ApprovalJson) => userId === context.user.id;

/** Whether the user may read the record, and with it the requests about it: "vendas.pedido.consulta". */
const mayConsult = (context: Context, { type = "" }: ApprovalJson) =>
  context.canKey(`${type.split(".").slice(0, 2).join(".")}.consulta`);

const approvers = (context: Context, type: string) =>
  members(context).filter((user) => new Context(context.store, { user, orgId: context.orgId }).canKey(type));

const withRights = (context: Context, approval: ApprovalJson): ApprovalJson => ({
  ...approval,
  mayDecide: isPending(approval) && context.canKey(approval.type!),
});

const tellPages = (context: Context, event: string, id: string) =>
  publish(channelAddress("approvals", { org: context.orgId }), event, { id });

const sameRequest = (a: ApprovalJson, b: ApprovalJson) => a.type === b.type && a.recordId === b.recordId;

/**
 * Builds the request from the record, or from the refusal after which the user asks. The page sends back that refusal's
 * scope only to identify it; its values are not trusted.
 */
function requestFor(
  context: Context,
  kind: ApprovalKind,
  { text = "", recordId = "", scope }: ApprovalJson,
): ApprovalJson {
  const refused = wordOf(context, kind.type, recordId);
  if (!refused && kind.record) demandReadable(context, kind.record, recordId);
  const facts = kind.describe(recordId, context);
  const word = scope || !facts.scope ? refused : undefined;
  // What is agreed to comes first, and the user's own words stand behind it.
  const { name = "" } = permissionCatalog.find(({ code }) => code === kind.type) ?? {};
  const asked = [name, text.trim() && `"${text.trim()}"`].filter(Boolean).join(": ");
  const { reason = asked, ...about } = word ?? (facts as Partial<Word>);
  const measures = about.scope as Measures | undefined;
  if (kind.measured && !measures)
    throw invalid(
      "Não há nada a liberar neste registro. Repita a operação que foi recusada, e peça de novo.",
      "recordId",
    );
  const amount =
    measures?.valor === undefined ? [] : [{ label: "Valor a liberar", value: formataDinheiro(measures.valor) }];
  return {
    ...facts,
    ...about,
    text: reason.slice(0, MAX_TEXT),
    scope: about.scope ?? {},
    recordFields: [...(about.recordFields ?? facts.recordFields ?? []), ...amount],
  };
}

/** The purpose of links by which customers decide themselves. */
const CONSENT = "consent";

/** Most mails to one customer within an hour. */
const MOST_QUESTIONS = 5;

function askOwner(context: Context, { owner }: ApprovalKind, approval: ApprovalJson): void {
  if (!owner) return;
  const { personId, question } = owner(approval);
  const person = context.records(PersonSchema).find(personId);
  const to = person && provenAddress(context, person, "email");
  // Whoever asks may have typed his own mailbox when he registered her.
  if (!to || authorOf(context, person, "email", to) === context.user.id) return;
  if (!isWithinPace(`consent ${context.orgId} ${personId}`, MOST_QUESTIONS, { minutes: 60 })) return;
  const company = companyName(context.orgs.get(context.orgId));
  sendMail(context, {
    to,
    subject: `${company}: autorize o uso do seu crédito`,
    text: `${greeting(greetingName(person))}. ${question} Foi você? Então autorize aqui, e o pagamento continua no caixa.`,
    action: {
      text: "Autorizar",
      path: `/consentimento/${makeLink(context, CONSENT, { id: approval.id! }, { days: 1 })}`,
    },
  });
}

rule(ApprovalService.method.create, ({ approval = {} }, context) => {
  const { type = "", recordId = "" } = approval;
  const kind = approvalKinds.get(type);
  if (!kind) throw invalid("Este servidor não conhece este tipo de liberação.", "type");
  const readers = approvers(context, type).map(({ id }) => id!);
  if (readers.length === 0) throw invalid("Nenhum usuário desta empresa pode dar esta liberação.");

  const request = { type, recordId, ...requestFor(context, kind, approval) };
  const { text } = request;
  const earlier = records(context)
    .list()
    .filter((other) => isOwn(context, other) && isPending(other) && sameRequest(other, request));
  // An equal request exists already.
  const same = earlier.find((other) => JSON.stringify(other.scope) === JSON.stringify(request.scope));
  if (same) return { approval: withRights(context, same) };

  const created = context.transaction(() => {
    // The new request replaces earlier ones.
    for (const one of earlier) {
      records(context).remove(one.id!);
      endQuestion(context, one);
    }
    const expiresAt = new Date(Date.now() + validFor(type)).toISOString();
    const { id: userId, name: userName } = context.user;
    const made = records(context).create({ ...request, userId, userName, expiresAt });
    askOwner(context, kind, made);
    return made;
  });
  const notice = {
    title: `${created.userName} pede uma liberação`,
    body: text?.includes(created.recordLabel || " ") ? text : [created.recordLabel, text].filter(Boolean).join(": "),
  };
  notify(
    context,
    {
      event: asked,
      ...notice,
      priority: "PRIORITY_HIGH",
      actionUrl: pathOf(created),
      expiresAt: Date.parse(created.expiresAt!),
    },
    readers,
  );
  tellPages(context, "created", created.id!);
  return { approval: withRights(context, created) };
});

rule(ApprovalService.method.list, ({ ids = [], recordId, type, filter = {} }, context) => {
  const { limit = 0, page = 1, ...conditions } = filter;
  const found = records(context)
    .list({ ...conditions, ids: [...(filter.ids ?? []), ...ids] })
    .filter((approval) => (!type || approval.type === type) && (!recordId || approval.recordId === recordId))
    .filter(
      (approval) =>
        isOwn(context, approval) || context.canKey(approval.type!) || (recordId && mayConsult(context, approval)),
    )
    .sort((a, b) => Number(isPending(b)) - Number(isPending(a)) || b.createdAt!.localeCompare(a.createdAt!));
  const start = limit * (Math.max(page, 1) - 1);
  return {
    approvalList: found
      .slice(start, limit ? start + limit : undefined)
      .map((approval) => withRights(context, approval)),
  };
});

rule(ApprovalService.method.get, ({ id = "" }, context) => {
  const approval = records(context).get(id);
  if (!isOwn(context, approval) && !context.canKey(approval.type!) && !mayConsult(context, approval)) throw notFound();
  return { approval: withRights(context, approval) };
});

rule(ApprovalService.method.listApprovers, ({ type = "" }, context) => ({
  names: approvers(context, type).map(({ name }) => name!),
}));

const pathOf = ({ id }: ApprovalJson) => `/liberacoes?id=${id}`;

/** What somebody has decided, or what is asked anew, calls nobody any more. */
function endQuestion(context: Context, approval: ApprovalJson): void {
  const readers = approvers(context, approval.type!).map(({ id }) => id!);
  changeNotices(context, readers, ({ actionUrl, read }) => !read && actionUrl === pathOf(approval), { read: true });
}

function decide(
  context: Context,
  approval: ApprovalJson,
  approved: boolean,
  by: Pick<ApprovalJson, "approverId" | "approverName" | "decisionNote" | "decisionChannel">,
): ApprovalJson {
  if (approval.status !== "STATUS_PENDING") throw invalid(`${approval.approverName} já decidiu esta solicitação.`);
  if (isExpired(approval)) throw invalid("O prazo desta solicitação já passou. Peça que ela seja feita de novo.");
  const now = Date.now();
  const updated = records(context).update(approval.id!, {
    ...approval,
    ...by,
    status: approved ? "STATUS_GRANTED" : "STATUS_REFUSED",
    decidedAt: new Date(now).toISOString(),
    // From now on this is the time until which the approval can be used.
    expiresAt: approved ? new Date(now + validFor(approval.type)).toISOString() : undefined,
  } satisfies ApprovalJson);
  tellPages(context, "decided", updated.id!);
  endQuestion(context, updated);
  const title = approved ? "Liberação concedida" : "Liberação recusada";
  const body = [updated.recordLabel, `por ${updated.approverName}`, updated.decisionNote].filter(Boolean).join(" · ");
  const data = { id: updated.id! } as JsonObject;
  notify(context, { event: decided, title, body, actionUrl: pathOf(updated), data }, [approval.userId!]);
  return updated;
}

rule(ApprovalService.method.decide, ({ id = "", approved = false, note = "" }, context) => {
  const approval = records(context).get(id);
  if (!context.canKey(approval.type!)) throw forbidden("Você não pode dar esta liberação.", approval.type);
  const { id: approverId, name: approverName } = context.user;
  const by = {
    approverId,
    approverName,
    decisionNote: note.trim(),
    decisionChannel: "DECISION_CHANNEL_SYSTEM",
  } as const;
  return { approval: withRights(context, decide(context, approval, approved, by)) };
});

/** The request behind a customer's link, and what he reads of it. */
function consentOf(store: Context["store"], token: string) {
  const { context, data } = openLink<{ id: string }>(store, CONSENT, token);
  const approval = records(context).find(data.id);
  if (!approval) throw linkEnded();
  const shown = ({ status, expiresAt }: ApprovalJson): OpenConsentResponseJson => ({
    companyName: companyName(context.orgs.get(context.orgId)),
    text: approvalKinds.get(approval.type!)?.owner?.(approval).question,
    status,
    expiresAt,
  });
  return { context, approval, shown };
}

rule(ApprovalService.method.openConsent, ({ token = "" }, { store }) => {
  const { approval, shown } = consentOf(store, token);
  return shown(approval);
});

rule(ApprovalService.method.consent, ({ token = "", approved = false }, { store }) => {
  const { context, approval, shown } = consentOf(store, token);
  const wanted = approved ? "STATUS_GRANTED" : "STATUS_REFUSED";
  // Clicked twice.
  if (approval.status === wanted) return shown(approval);
  const by = { approverName: "O próprio cliente", decisionChannel: "DECISION_CHANNEL_EMAIL" } as const;
  return shown(decide(context, approval, approved, by));
});
