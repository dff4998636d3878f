/** What a domain's states are called, and what comes next. */
import type { DomainJson, DomainUsageTypeJson } from "#schema/domain/domain_pb.js";
import { type BadgeKind, statusBadgeHtml } from "@/core/format/html";

/**
 * Typed by the schema's enum, so a misspelt value does not compile. usageText searches this same
 * list, which keeps the choices and the displayed names alike.
 */
export const usages: { value: DomainUsageTypeJson; text: string }[] = [
  { value: "DOMAIN_USAGE_TYPE_STORE", text: "Loja virtual" },
  { value: "DOMAIN_USAGE_TYPE_CUSTOMER_PORTAL", text: "Portal do cliente" },
  { value: "DOMAIN_USAGE_TYPE_PARTNER_PORTAL", text: "Portal do parceiro" },
  { value: "DOMAIN_USAGE_TYPE_SYSTEM", text: "Entrada no sistema" },
];
export const usageText = (usage?: string): string => usages.find(({ value }) => value === usage)?.text ?? "";

interface State {
  text: string;
  kind: BadgeKind;
}

/**
 * Stands in for a state that is missing or not in the tables below, so a value newly added on the
 * server shows a dash instead of breaking the page.
 */
const unknown: State = { text: "—", kind: "default" };
/**
 * The keys are plain strings, so the compiler does not notice a misspelt or missing status; it
 * would show as the dash.
 */
const statuses: Record<string, State> = {
  DOMAIN_STATUS_PENDING: { text: "Aguarda validação", kind: "warning" },
  DOMAIN_STATUS_VERIFIED: { text: "Validado", kind: "info" },
  DOMAIN_STATUS_ACTIVE: { text: "No ar", kind: "success" },
  DOMAIN_STATUS_INACTIVE: { text: "Inativo", kind: "default" },
  DOMAIN_STATUS_ERROR: { text: "Com problema", kind: "danger" },
};
const dnsStatuses: Record<string, State> = {
  DOMAIN_DNS_STATUS_PENDING: { text: "Registros não encontrados", kind: "warning" },
  DOMAIN_DNS_STATUS_OK: { text: "Correto", kind: "success" },
  DOMAIN_DNS_STATUS_WRONG: { text: "Aponta para outro lugar", kind: "danger" },
};
const certificates: Record<string, State> = {
  DOMAIN_SSL_STATUS_UNSPECIFIED: { text: "Não pedido", kind: "default" },
  DOMAIN_SSL_STATUS_PENDING: { text: "Em emissão", kind: "warning" },
  DOMAIN_SSL_STATUS_ISSUED: { text: "Emitido", kind: "success" },
  DOMAIN_SSL_STATUS_FAILED: { text: "Não emitido", kind: "danger" },
};

/**
 * A missing status is looked up under the empty text, which no table has, and so ends at the
 * fallback.
 */
export const domainState = ({ status }: DomainJson): State => statuses[status ?? ""] ?? unknown;
export const dnsState = ({ dnsStatus }: DomainJson): State => dnsStatuses[dnsStatus ?? ""] ?? unknown;
export const certificateState = ({ sslStatus }: DomainJson): State => certificates[sslStatus ?? ""] ?? unknown;

/** The cells of the list that show a state. */
export function domainCellHtml(column: string, domain: DomainJson): string | undefined {
  // Other columns give undefined instead of an empty text, so the caller can tell that there is no
  // badge to draw.
  const state =
    column === "status" ? domainState(domain) : column === "sslStatus" ? certificateState(domain) : undefined;
  return state && statusBadgeHtml(state.text, state.kind);
}

export type DomainAction = "validate" | "check" | "activate" | "deactivate";

interface NextStep {
  text: string;
  /** What the user does about it here; missing: nothing. */
  action?: DomainAction;
}

/**
 * Decides from the saved state alone, in a fixed order: record saved, then status, then DNS, then
 * certificate. A verified domain with correct DNS and a pending certificate gets "check"; once the
 * certificate is issued it gets "activate". Deactivating is never proposed as a next step.
 */
export function nextStep({ id, status, dnsStatus, sslStatus, lastError }: DomainJson): NextStep {
  if (!id) return { text: "Salve o domínio para receber os registros de DNS." };
  const isPointed = dnsStatus === "DOMAIN_DNS_STATUS_OK";
  const hasCertificate = sslStatus === "DOMAIN_SSL_STATUS_ISSUED";
  switch (status) {
    case "DOMAIN_STATUS_ACTIVE":
      return { text: "O domínio está no ar. Mantenha os registros de DNS como estão." };
    case "DOMAIN_STATUS_ERROR":
      return { text: `${lastError} Corrija o registro no provedor do domínio e verifique de novo.`, action: "check" };
    // A domain taken off the air goes through the same conditions as one just validated, because
    // its DNS may have changed in the meantime.
    case "DOMAIN_STATUS_VERIFIED":
    case "DOMAIN_STATUS_INACTIVE":
      // DNS comes before the certificate: when both are lacking, the user hears first about the
      // CNAME record, the part that is in their own hands.
      if (!isPointed)
        return { text: "O domínio é da sua empresa. Falta apontar o registro CNAME para o sistema.", action: "check" };
      if (!hasCertificate)
        return { text: "O certificado está sendo emitido. Verifique em alguns instantes.", action: "check" };
      return { text: "Tudo pronto. Ative o domínio para colocá-lo no ar.", action: "activate" };
    // Takes the pending status and also a missing or unknown one, so a saved record always gets
    // some instruction.
    default:
      return { text: "Crie os registros abaixo no provedor do domínio e depois valide.", action: "validate" };
  }
}
