/** Resellers: what their clients see of them, and the approval of their brands by the maker. */
import type { OrgJson, RevendaJson } from "#schema/org/org_pb.js";
import { OrgService } from "#schema/org/org_pb.js";
import { RevendaService, type WhiteLabelJson, type WhiteLabelStatusJson } from "#schema/org/white_label_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { isUrl } from "../../../src/core/format/text.ts";
import { hostnameIn } from "../../../src/modules/identity/shared/hostname.ts";
import { brandOf } from "./shared/brand.ts";
import { Context } from "../../core/context.ts";
import { MAKER } from "../../core/access/companyState.ts";
import { forbidden, invalid, notFound } from "../../core/errors.ts";
import { defineEvent, members, notify } from "../../core/notifications.ts";
import { rule } from "../../core/rules.ts";
import { linkOwner } from "../../core/access/links.ts";
import { looksAfter } from "../../core/access/support.ts";
import { endVisits } from "./supportAccess.rules.ts";

const sent = defineEvent({
  key: "revenda.marca.enviada",
  name: "Marcas para revisar",
  description: "Uma revenda enviou a sua marca para aprovação",
  group: "sistema",
});
const decided = defineEvent({
  key: "revenda.marca.decidida",
  name: "Decisão sobre a marca",
  description: "A fabricante decidiu sobre a marca da revenda",
  group: "sistema",
});

/** Notifies users who may change the company's settings. */
function tell(
  context: Context,
  orgId: string,
  event: string,
  notice: { title: string; body: string; actionUrl: string },
): void {
  const company = new Context(context.store, { user: context.user, orgId });
  // Rights are asked of a user within a company, so each member gets a Context of his own in
  // orgId; the caller's context would test another person.
  const readers = members(company).filter((user) =>
    new Context(context.store, { user, orgId }).can("sistema.config.altera"),
  );
  notify(
    company,
    { event, ...notice },
    readers.map(({ id }) => id!),
  );
}

function resellerOf(context: Context): OrgJson {
  const org = context.orgs.get(context.orgId);
  // An empty revenda object is enough to be a reseller; only a missing one is refused.
  if (!org.revenda) throw forbidden("Esta empresa não é uma revenda.");
  return org;
}

rule(RevendaService.method.updateSupport, ({ chatJavascriptCode, supportInfo }, context) => {
  const org = resellerOf(context);
  // Spreading org.revenda keeps the brand and its pending edition; both support fields are
  // replaced together.
  context.orgs.update(org.id!, { ...org, revenda: { ...org.revenda, chatJavascriptCode, supportInfo } });
  return {};
});

const isInForce = (brand?: WhiteLabelJson): boolean => brand?.status === "WHITE_LABEL_STATUS_ACTIVE";
const isWaiting = (brand?: WhiteLabelJson): boolean => brand?.status === "WHITE_LABEL_STATUS_PENDING_APPROVAL";

/** The active brand or its pending edition, whichever was decided last and has the whole history. */
function lastDecided({ whiteLabel, whiteLabelPending }: RevendaJson = {}): WhiteLabelJson | undefined {
  // step() copies the longer history and adds one entry, so the longer is the later. Brand A
  // approved has 2 entries; edition B makes 3 when sent and 4 when refused, so B is returned;
  // suspending A then gives A 4 + 1 = 5 and returns A. A missing brand counts 0, and a tie gives
  // whiteLabel.
  const steps = (brand?: WhiteLabelJson) => brand?.history?.length ?? 0;
  return steps(whiteLabelPending) > steps(whiteLabel) ? whiteLabelPending : whiteLabel;
}

rule(RevendaService.method.getWhiteLabel, (_request, context) => {
  const { revenda } = context.orgs.get(context.orgId);
  const { whiteLabel, whiteLabelPending } = revenda ?? {};
  // A waiting edition goes first whatever the counts: if the brand in force is suspended
  // meanwhile, its history becomes the longer one, and lastDecided() alone would hide the edition
  // still to be reviewed.
  return {
    whiteLabel: isWaiting(whiteLabelPending) ? whiteLabelPending : lastDecided(revenda),
    activeSystemName: isInForce(whiteLabel) ? whiteLabel!.systemName : "",
  };
});

/** Checks a brand; its addresses appear in pages of all clients, so only links to pictures and pages are allowed. */
function checkBrand(brand: WhiteLabelJson): WhiteLabelJson {
  const { systemName = "", domain = "", siteUrl = "" } = brand;
  if (!systemName.trim()) throw invalid("Informe o nome do sistema.", "systemName");
  for (const name of ["logoUrl", "logoSmallUrl", "faviconUrl"] as const) {
    const address = brand[name] ?? "";
    // A path under this prefix has no host and is accepted as it stands; other non-empty addresses
    // must pass isUrl().
    const isOwnFile = address.startsWith("/api/filemanager/");
    if (address && !isOwnFile && !isUrl(address)) throw invalid("A imagem da marca não tem um endereço válido.", name);
  }
  if (siteUrl && (siteUrl.length > 300 || !isUrl(siteUrl)))
    throw invalid("O site deve começar com https://.", "siteUrl");
  // A blank domain yields "" and passes, so the field is optional; undefined marks text that
  // hostnameIn() does not accept.
  const hostname = domain.trim() && hostnameIn(domain);
  if (hostname === undefined) throw invalid("Informe só o domínio, como em sistema.suarevenda.com.br.", "domain");
  return { ...brand, systemName: systemName.trim(), domain: hostname, siteUrl: siteUrl.replace(/\/+$/, "") };
}

/** Adds a step to the brand's history, which continues in its next edition. */
function step(
  { user, orgId }: Context,
  { revenda }: OrgJson,
  brand: WhiteLabelJson,
  status: WhiteLabelStatusJson,
  note = "",
): WhiteLabelJson {
  const entry = { at: new Date().toISOString(), status, actorOrgId: orgId, actorName: user.name, note };
  // The status, note and history follow the spread, so values that came with a request are
  // overwritten. The old history is copied, not extended in place.
  return { ...brand, status, reviewNote: note, history: [...(lastDecided(revenda)?.history ?? []), entry] };
}

rule(RevendaService.method.updateWhiteLabel, (request, context) => {
  const org = resellerOf(context);
  const edition = step(context, org, checkBrand(request), "WHITE_LABEL_STATUS_PENDING_APPROVAL");
  context.transaction(() => {
    // Only the pending slot changes, so the brand in force stays. Sending again replaces an
    // edition still waiting, but its steps live on in the history.
    context.orgs.update(org.id!, { ...org, revenda: { ...org.revenda, whiteLabelPending: edition } });
    const body = `${companyName(org)} quer apresentar o sistema como ${edition.systemName}.`;
    tell(context, MAKER, sent, { title: "Marca aguarda revisão", body, actionUrl: "/suporte/revendaclientes" });
  });
  return { whiteLabel: edition };
});

/**
 * Statuses absent here are no decisions, so PENDING_APPROVAL and UNSPECIFIED are refused.
 * ofEdition marks those that judge the waiting edition; the others act on the brand in force.
 */
const decisions: Partial<Record<WhiteLabelStatusJson, { title: string; needsNote?: true; ofEdition?: true }>> = {
  WHITE_LABEL_STATUS_ACTIVE: { title: "Marca aprovada", ofEdition: true },
  WHITE_LABEL_STATUS_REJECTED: { title: "Marca rejeitada", ofEdition: true, needsNote: true },
  WHITE_LABEL_STATUS_SUSPENDED: { title: "Marca suspensa", needsNote: true },
  WHITE_LABEL_STATUS_INACTIVE: { title: "Marca desativada" },
};

rule(
  RevendaService.method.reviewWhiteLabel,
  ({ revendaId = "", status = "WHITE_LABEL_STATUS_UNSPECIFIED", note = "", seenAt }, context) => {
    const org = context.orgs.get(revendaId);
    const { whiteLabel, whiteLabelPending } = org.revenda ?? {};
    const decision = decisions[status];
    if (!decision) throw invalid("Escolha aprovar, rejeitar, suspender ou desativar a marca.", "status");
    if (decision.needsNote && !note.trim()) throw invalid("Informe o motivo ao rejeitar ou suspender.", "note");

    const subject = decision.ofEdition ? whiteLabelPending : whiteLabel;
    // A refused edition no longer waits and a suspended brand is no longer in force, so neither
    // can be decided on again; the way back is a new, approved edition.
    if (!subject || (decision.ofEdition ? !isWaiting(subject) : !isInForce(subject))) {
      throw invalid(
        decision.ofEdition
          ? "Nenhuma marca desta revenda aguarda aprovação."
          : "Esta revenda não tem uma marca em vigor.",
      );
    }
    // seenAt is compared with the time of the subject's last history step, so a newer step stops
    // the decision. Without seenAt the comparison is skipped.
    if (seenAt && seenAt !== subject.history?.at(-1)?.at)
      throw invalid("A revenda enviou outra marca enquanto você olhava esta. Abra-a de novo antes de decidir.");
    const reviewed = step(context, org, subject, status, note.trim());
    const revenda = { ...org.revenda };
    // A refused edition stays in the pending slot with its note, where getWhiteLabel finds it, and
    // the brand in force survives. The other decisions write whiteLabel.
    if (status === "WHITE_LABEL_STATUS_REJECTED") revenda.whiteLabelPending = reviewed;
    else revenda.whiteLabel = reviewed;
    // The approved edition now sits in whiteLabel; its old copy, left behind, would still be
    // marked pending and getWhiteLabel would show it as waiting.
    if (status === "WHITE_LABEL_STATUS_ACTIVE") delete revenda.whiteLabelPending;
    context.transaction(() => {
      context.orgs.update(revendaId, { ...org, revenda });
      const body = note.trim() || `${reviewed.systemName}: ${decision.title.toLowerCase()}.`;
      tell(context, revendaId, decided, { title: decision.title, body, actionUrl: "/configuracoes" });
    });
    return { whiteLabel: reviewed };
  },
);

/** Moves a client to another reseller, named by its code, since only the maker may list all resellers. */
rule(RevendaService.method.mudaRevenda, ({ orgId = "", revendaId = "" }, context) => {
  const org = context.orgs.find(orgId);
  // Both cases get the same answer, so the caller cannot tell an unknown company from one that
  // another reseller attends.
  if (!org || !looksAfter(context.orgId, org)) throw notFound("Esta empresa não está entre as que você atende.");
  const wanted = revendaId.trim().toLowerCase();
  const reseller = context.orgs.find(wanted) ?? context.orgs.first({ match: { identification: wanted } });
  if (!reseller?.revenda) throw notFound(`Não existe uma revenda com o código "${wanted}".`);
  if (reseller.id === orgId) throw invalid("Uma revenda não pode atender a si mesma.", "revendaId");
  const name = companyName(reseller);
  if (org.revendaId === reseller.id) throw invalid(`Esta empresa já é atendida por ${name}.`, "revendaId");
  context.transaction(() => {
    // Needs the old revendaId, and shares the transaction with the change, so that the former
    // reseller's visits end together with its charge of the client.
    if (org.revendaId) endVisits(context, orgId, org.revendaId);
    context.orgs.update(orgId, { ...org, revendaId: reseller.id, revendaNome: name });
  });
  return { msg: `${companyName(org)} agora é atendida por ${name}.` };
});

/** The brand of a company; public, since the sign-in page at its own address shows it. */
rule(OrgService.method.getOrgBranding, ({ orgId = "" }, context) => {
  // The value may be an id, an identification or something linkOwner() resolves; the first match
  // wins. With no match the answer has undefined fields instead of an error.
  const org =
    context.orgs.find(orgId) ??
    context.orgs.first({ match: { identification: orgId } }) ??
    context.orgs.find(linkOwner(context.store, orgId));
  const { systemName, ...brand } = (org && brandOf(context, org)) ?? {};
  // Fields are picked by name because the answer is public: anything else in the brand is not
  // passed on.
  const { siteUrl, logoUrl, footerText, faviconUrl, logoSmallUrl } = brand;
  return { appName: systemName, siteUrl, logoUrl, footerText, faviconUrl, logoSmallUrl };
});
