/** Quotations: items, invited suppliers, and their proposals. */
import {
  QuotationSchema,
  QuotationService,
  type ListRequestJson,
  type PortalQuotationJson,
  type ProposalJson,
  type QuotationItemJson,
  type QuotationJson,
} from "#schema/apps/purchasing/quotation/quotation_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import { isQuoted, proposalTotal } from "../../../src/modules/purchasing/shared/comparison.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { demandFewLines } from "../../core/limits.ts";
import { sendMail } from "../../core/outbox.ts";
import { publicAddress } from "../../core/pages.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { noteWritten } from "../messages/shared/writtenToMany.ts";
import { provenAddress } from "../people/shared/contacts.ts";
import { tellCustomer } from "../people/shared/customerNews.ts";
import { closedText, openPortal, portalPath, type Portal } from "./portal.ts";
import { changeQuotation, demandOpen, newProposal, proposalOf, replaceProposal, withAnswer } from "./proposals.ts";
import { purchaseOrders } from "./shared/orders.ts";
import { createQuotation, quotationItem, quotationLabel, quotations, shownQuotation } from "./shared/quotations.ts";

const { method } = QuotationService;

// --- The register

const listFilter = ({ filter = {}, status, ids = [] }: ListRequestJson): FilterJson => ({
  ...filter,
  conditions: [
    ...(status && status !== "QUOTATION_STATUS_UNSPECIFIED" ? [{ fieldName: "status", value: status }] : []),
    ...(filter.conditions ?? []),
  ],
  ids: [...(filter.ids ?? []), ...ids],
});

// One filter serves both the list and the total, so they speak of the same records. A chosen
// status goes before the other conditions, and the unspecified one counts as no choice.
rule(method.list, (request, context) => {
  const filter = listFilter(request);
  return {
    quotationList: quotations(context)
      .list(filter)
      .map((quotation) => shownQuotation(context, quotation)),
    total: String(quotations(context).count(filter)),
  };
});

rule(method.get, ({ id = "" }, context) => ({ quotation: shownQuotation(context, quotations(context).get(id)) }));

rule(method.create, ({ quotation }, context) => {
  if (!quotation) throw invalid('A chamada não traz o registro em "quotation".', "quotation");
  // Picks the fields a caller may set at creation. A status, number or proposals sent along are
  // dropped here.
  const { title, description, requestDate, expirationDate, requesterId, requesterName, notes, items } = quotation;
  return {
    quotation: createQuotation(context, {
      title,
      description,
      requestDate,
      expirationDate,
      requesterId,
      requesterName,
      notes,
      items,
    }),
  };
});

// The id may come beside the record or inside it. The change is worked out from the stored
// quotation and the update mask, not from the sent record alone.
rule(method.update, ({ id, quotation, updateMask }, context) => {
  if (!quotation) throw invalid('A chamada não traz o registro em "quotation".', "quotation");
  return {
    quotation: changeQuotation(context, id || quotation.id, (stored) =>
      changed(QuotationSchema, stored, quotation, updateMask),
    ),
  };
});

// Deleting a quotation that is already gone succeeds, so a retry does no harm. One that purchase
// orders refer to is kept, even when `hard` is set.
rule(method.delete, ({ id = "", hard }, context) => {
  const quotation = quotations(context).find(id);
  if (quotation && purchaseOrders(context).exists({ match: { quotationId: id } }))
    throw invalid(`${quotationLabel(quotation)} gerou pedidos de compra e fica no histórico.`);
  if (quotation) quotations(context).delete(id, hard);
  return { success: true };
});

// --- Items

/** Adds or replaces an item. The page sends its id, so that a retry adds nothing twice. */
function withItem(context: Context, quotation: QuotationJson, item: QuotationItemJson): QuotationJson {
  demandOpen(quotation);
  const { items = [], proposals } = quotation;
  // The check on `item.id` keeps a new item without an id from matching a stored one that has none
  // either.
  const stored = items.find(({ id }) => item.id && id === item.id);
  // Sent fields go over the stored ones, so a partial edit keeps the rest: sending only quantity
  // 12 leaves the product and unit as they were.
  const next = quotationItem(context, { ...stored, ...item }, stored);
  if (!stored) {
    // The limit is checked only when the list grows; replacing an item cannot exceed it.
    demandFewLines(QuotationSchema, "items", [...items, next]);
    return { ...quotation, items: [...items, next] };
  }
  // A missing variation and an empty one count as the same, so that difference alone does not
  // clear the suppliers' prices.
  const isSame =
    next.productId === stored.productId && (next.variationProductId ?? "") === (stored.variationProductId ?? "");
  return {
    ...quotation,
    items: items.map((other) => (other === stored ? next : other)),
    // If the product changes, clear the item's prices, which were for the former one.
    proposals: isSame
      ? proposals
      : proposals?.map((proposal) => ({
          ...proposal,
          items: proposal.items?.filter(({ quotationItemId }) => quotationItemId !== stored.id),
        })),
  };
}

rule(method.addItem, ({ quotationId, item = {} }, context) => ({
  quotation: changeQuotation(context, quotationId, (quotation) => withItem(context, quotation, item), {
    version: false,
  }),
}));

rule(method.updateItem, ({ quotationId, itemId, item = {} }, context) => ({
  quotation: changeQuotation(
    context,
    quotationId,
    (quotation) => {
      // `withItem` would add an item whose id it does not find, so without this check an edit
      // would bring back an item someone else has just deleted.
      if (!quotation.items?.some(({ id }) => id === itemId))
        throw invalid("Este item não está mais na cotação.", "itemId");
      return withItem(context, quotation, { ...item, id: itemId });
    },
    { version: false },
  ),
}));

rule(method.deleteItem, ({ quotationId, itemId }, context) => ({
  quotation: changeQuotation(
    context,
    quotationId,
    (quotation) => {
      const items = quotation.items?.filter(({ id }) => id !== itemId) ?? [];
      // Nothing was removed, so the quotation goes back untouched, before the check that it is
      // open. A repeated delete is therefore not refused after the quotation has closed.
      if (items.length === quotation.items?.length) return quotation;
      demandOpen(quotation);
      return { ...quotation, items };
    },
    { version: false },
  ),
}));

// --- Invitations

const emailOf = ({ contacts = [] }: PersonJson) => contacts.find(({ email }) => email)?.email ?? "";

/** The user who may read what goes to this address: he has copied the link, or written the address into the supplier's record lately. */
const holderOf = (context: Context, vendor: PersonJson, isCopied = false): UserJson | undefined =>
  isCopied || provenAddress(context, vendor, "email") !== emailOf(vendor) ? context.user : undefined;

/** Mails a supplier the link to his proposal. Answers his address, or nothing. */
function invite(context: Context, quotation: QuotationJson, proposalId: string, vendorId = ""): string {
  const person = context.records(PersonSchema).find(vendorId);
  const to = person ? emailOf(person) : "";
  // Without a person or an address nothing is sent. Callers read the empty answer as "not invited"
  // and leave the invitation date alone.
  if (!to) return "";
  const { name, name2 } = context.orgs.get(context.orgId);
  const until = quotation.expirationDate ? ` Responda até ${dayText(dayOf(quotation.expirationDate))}.` : "";
  // Writes one line per item, with the quantity in Brazilian format: 1500 becomes "1.500".
  const items = quotation.items!.map(
    ({ productName, quantity = 0, unit }) => `${quantity.toLocaleString("pt-BR")} ${unit} de ${productName}`,
  );
  noteWritten(context, [to]);
  sendMail(context, {
    to,
    subject: [quotationLabel(quotation), quotation.title].filter(Boolean).join(": "),
    text: `Olá, ${person!.name}!\n\n${name2 || name} pede seus preços para:\n${items.join("\n")}\n\nPreencha a proposta pelo botão abaixo, sem precisar de cadastro.${until}`,
    action: {
      text: "Responder a cotação",
      path: portalPath(context, quotation.id!, proposalId, to, holderOf(context, person!)),
    },
  });
  return to;
}

const vendorOf = (context: Context, id = ""): PersonJson => {
  const person = context.records(PersonSchema).find(id);
  if (!person) throw invalid("O fornecedor não está mais no cadastro.", "vendorId");
  return person;
};

rule(method.requestQuotation, ({ id, vendorIds = [] }, context) => ({
  quotation: changeQuotation(context, id, (quotation) => {
    demandOpen(quotation);
    if (!quotation.items?.length) throw invalid("Inclua ao menos um item antes de pedir preços.", "items");
    if (!vendorIds.length) throw invalid("Escolha ao menos um fornecedor.", "vendorIds");
    // An expired quotation is refused before anyone is added, because the invited suppliers would
    // find their page closed.
    const closed = closedText(quotation);
    if (closed) throw invalid(`${closed} Mude a validade antes de convidar fornecedores.`, "expirationDate");
    const known = quotation.proposals ?? [];
    // The set removes repeated ids, and suppliers who already have a proposal are skipped: for A,
    // A and B with A known, only B is added.
    const added = [...new Set(vendorIds)]
      .filter((vendorId) => !known.some((proposal) => proposal.vendorId === vendorId))
      .map((vendorId) => newProposal(vendorOf(context, vendorId)));
    if (added.length) demandFewLines(QuotationSchema, "proposals", [...known, ...added]);
    // Invite only new suppliers; the others can be reminded by a separate command.
    const proposals = [...known, ...added].map((proposal) => {
      // A supplier whose mail could not be sent keeps an empty date, so choosing him again tries
      // once more. Those not chosen in this call are left as they are.
      if (!vendorIds.includes(proposal.vendorId!) || proposal.lastInvitationSentAt) return proposal;
      return invite(context, quotation, proposal.id!, proposal.vendorId)
        ? { ...proposal, lastInvitationSentAt: new Date().toISOString() }
        : proposal;
    });
    // Only a draft moves on to requested; a quotation further along keeps its status when more
    // suppliers are invited.
    return {
      ...quotation,
      proposals,
      status: quotation.status === "QUOTATION_STATUS_DRAFT" ? "QUOTATION_STATUS_REQUESTED" : quotation.status,
    };
  }),
}));

// The quotation is read here and changed further down, so one transaction holds both. The link is
// always answered; the mail goes out only if `linkOnly` is not set and the supplier has an
// address.
rule(method.resendInvitation, ({ id, proposalId, linkOnly }, context) =>
  context.transaction(() => {
    const quotation = quotations(context).get(id ?? "");
    const proposal = proposalOf(quotation, proposalId);
    const closed = closedText(quotation);
    if (closed) throw invalid(closed);
    if (!quotation.items?.length) throw invalid("Inclua ao menos um item antes de pedir preços.", "items");
    // A supplier no longer on record becomes an empty person, so the link can still be made, with
    // an empty address.
    const vendor = context.records(PersonSchema).find(proposal.vendorId ?? "") ?? {};
    // The link is handed to the user to copy, so `true` makes `holderOf` name that user whatever
    // the supplier's address is.
    const portalLink = publicAddress(
      portalPath(context, quotation.id!, proposal.id!, emailOf(vendor), holderOf(context, vendor, true)),
    );
    const vendorEmail = linkOnly ? "" : invite(context, quotation, proposal.id!, proposal.vendorId);
    // The date moves only when a mail was sent; copying the link keeps the former one.
    const lastInvitationSentAt = vendorEmail ? new Date().toISOString() : proposal.lastInvitationSentAt;
    const status = quotation.status === "QUOTATION_STATUS_DRAFT" ? "QUOTATION_STATUS_REQUESTED" : quotation.status;
    return {
      quotation: changeQuotation(
        context,
        id,
        (stored) => ({ ...replaceProposal(stored, { ...proposal, lastInvitationSentAt }), status }),
        { version: false },
      ),
      portalLink,
      vendorEmail,
      emailSent: Boolean(vendorEmail),
    };
  }),
);

// --- Proposals

rule(method.addProposal, ({ quotationId, vendorId }, context) => {
  const quotation = changeQuotation(context, quotationId, (stored) => {
    // A supplier has one proposal per quotation. A repeated call returns the stored state, and the
    // search by supplier below then finds the existing proposal.
    if (stored.proposals?.some((proposal) => proposal.vendorId === vendorId)) return stored;
    demandOpen(stored);
    const proposals = [...(stored.proposals ?? []), newProposal(vendorOf(context, vendorId))];
    demandFewLines(QuotationSchema, "proposals", proposals);
    return { ...stored, proposals };
  });
  return { quotation, proposal: quotation.proposals!.find((proposal) => proposal.vendorId === vendorId) };
});

/** Adds a supplier's proposal. He hears what is compared as his prices, whoever has entered them: others could make him lose. */
function takeAnswer(
  context: Context,
  quotation: QuotationJson,
  before: ProposalJson,
  answer: ProposalJson,
  by: Pick<ProposalJson, "answeredById" | "answeredByName">,
): QuotationJson {
  const next = withAnswer(quotation, before, answer, by);
  // The total is worked out on the changed quotation, since the new prices are only there.
  const total = proposalTotal(next, proposalOf(next, before.id));
  // The supplier hears only of a total that is new and not zero. Going from 1200 to 1150 tells
  // him; a new delivery time at the same 1200 does not.
  if (total && total !== before.totalAmount)
    tellCustomer(context, before.vendorId, (company) => ({
      subject: `${company}: seus preços na ${quotationLabel(quotation)}`,
      text: `${company} recebeu a sua proposta para a ${quotationLabel(quotation)}, no total de ${formataDinheiro(total)}.`,
    }));
  return next;
}

rule(method.updateProposal, ({ quotationId, proposalId, proposal: answer = {} }, context) => ({
  quotation: changeQuotation(context, quotationId, (stored) => {
    demandOpen(stored);
    const proposal = proposalOf(stored, proposalId);
    const { receivedDate, answeredById = "", vendorName } = proposal;
    const userId = context.user.id!;
    // Refuses to overwrite prices the user has not seen. If he opened the proposal with a date of
    // 10:00 and the supplier answered at 10:20, the dates differ and the save fails. His own
    // earlier answer never blocks him, nor does a proposal still without one.
    if (receivedDate && receivedDate !== answer.receivedDate && answeredById !== userId) {
      // An empty `answeredById` means the answer came through the link, as `answerPortal` stores
      // it.
      const who = answeredById ? "Outra pessoa lançou os preços" : `${vendorName} respondeu pelo link`;
      const time = new Date(receivedDate).toLocaleTimeString("pt-BR", { hour: "2-digit", minute: "2-digit" });
      throw new Refusal(
        409,
        "PROPOSAL_MEANWHILE",
        `${who} às ${time}, depois que você abriu esta proposta. Feche e abra de novo para ver os preços novos.`,
      );
    }
    return takeAnswer(context, stored, proposal, answer, { answeredById: userId, answeredByName: context.user.name });
  }),
}));

rule(method.deleteProposal, ({ quotationId, proposalId }, context) => ({
  quotation: changeQuotation(context, quotationId, (quotation) => {
    const proposals = quotation.proposals?.filter(({ id }) => id !== proposalId) ?? [];
    // As with items, deleting a proposal that is gone changes nothing and is not refused on a
    // closed quotation.
    if (proposals.length === quotation.proposals?.length) return quotation;
    demandOpen(quotation);
    return { ...quotation, proposals };
  }),
}));

// Uses the same filter as the list, so the report covers what the user sees there.
rule(method.analyticReport, async ({ tipoRelatorio, listRequest = {} }, context) => ({
  response: await reportAnswer(context, {
    modulo: "quotation_relatorios",
    name: tipoRelatorio,
    filter: listFilter(listRequest),
  }),
}));

// --- The supplier's page

function shown({ context, quotation, proposal }: Portal): PortalQuotationJson {
  const { name, name2, logoLink } = context.orgs.get(context.orgId);
  const { number, title, description, expirationDate, items } = quotation;
  const head = { companyName: name2 || name, companyLogo: logoLink, number, title, expirationDate };
  const closed = closedText(quotation);
  // Once closed, the supplier gets only the heading and the reason, without items or his own
  // prices.
  if (closed) return { ...head, closedText: closed };
  const {
    vendorName,
    deliveryDays,
    paymentTerms,
    freightAmount,
    notes,
    items: lines,
    receivedDate,
    validityDate,
  } = proposal;
  // Fields are named one by one so that the rest stays inside: other suppliers' proposals and the
  // quotation's own notes do not go out. The `notes` here are those of the proposal.
  return {
    ...head,
    description,
    items,
    vendorName,
    proposal: { deliveryDays, paymentTerms, freightAmount, notes, items: lines, receivedDate, validityDate },
  };
}

rule(method.openPortal, ({ token = "" }, context) => ({ quotation: shown(openPortal(context, token)) }));

rule(method.answerPortal, ({ token = "", proposal: answer = {} }, context) => {
  const portal = openPortal(context, token);
  // From here on the portal's context is used, not that of the call, because the token decides
  // whose quotation this is.
  const quotation = changeQuotation(portal.context, portal.quotation.id, (stored) => {
    // Checked on the stored quotation at the moment of saving, as it may have closed while the
    // supplier was filling in the page.
    const closed = closedText(stored);
    if (closed) throw new Refusal(409, "QUOTATION_CLOSED", closed);
    const proposal = proposalOf(stored, portal.proposal.id);
    const { items: lines = [] } = answer;
    // One price is enough; a supplier may leave the other items unquoted.
    if (!lines.some(isQuoted)) throw invalid("Informe o preço de ao menos um item.", "items");
    // Each stored item must come back with the same quantity, even one without a price. If the
    // buyer changed 10 to 12 while the page still showed 10, the answer is refused, since the
    // price was meant for 10.
    const isSame = stored.items!.every(({ id, quantity }) =>
      lines.some((line) => line.quotationItemId === id && line.quantity === quantity),
    );
    if (!isSame)
      throw new Refusal(
        409,
        "QUOTATION_CHANGED",
        "O comprador mudou os itens da cotação. Confira as quantidades e envie de novo.",
      );
    // The empty id marks an answer by link, which `updateProposal` relies on; the name is that of
    // the link's holder.
    return takeAnswer(portal.context, stored, proposal, answer, { answeredById: "", answeredByName: portal.holder });
  });
  // The proposal is looked up again in the saved quotation, because the one in `portal` still has
  // the state from before the answer.
  return { quotation: shown({ ...portal, quotation, proposal: proposalOf(quotation, portal.proposal.id) }) };
});
