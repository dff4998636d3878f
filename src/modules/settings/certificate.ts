/** Rules of the A1 certificate, as far as the page checks them; the server reads the file itself. */
import type { CertificadoModelJson } from "#schema/config/fiscal_pb.js";
import { DiffInDays, formatDatetime, toDate } from "@/core/format/dates";
import { isSameOwner } from "@/core/format/text";

const MAX_BYTES = 5 * 1024 * 1024;
const WARN_DAYS = 30;

/** Why a file cannot be the certificate; nothing when it may be one. */
export function fileRefusal({ name, size }: Pick<File, "name" | "size">): string | undefined {
  if (!/\.(pfx|p12)$/i.test(name)) return "Selecione um arquivo de certificado A1 com extensão .pfx ou .p12.";
  if (size > MAX_BYTES) return "O certificado deve ter no máximo 5 MB.";
  return undefined;
}

export interface CertificateState {
  type: "success" | "warning" | "error" | "info";
  text: string;
}

/** What the company must know of its installed certificate. */
export function certificateState(
  certificate: CertificadoModelJson | undefined,
  cnpj = "",
  now = new Date(),
): CertificateState {
  const end = toDate(certificate?.validade);
  if (!end) return { type: "info", text: "Nenhum certificado instalado. Sem ele, a empresa não emite notas fiscais." };
  const day = formatDatetime(end, "DD/MM/YYYY");
  if (end < now)
    return { type: "error", text: `O certificado venceu em ${day}. Instale o novo para voltar a emitir notas.` };
  const owner = certificate?.titularCnpj;
  // Happens when the company changes its CNPJ.
  if (owner && cnpj && !isSameOwner(owner, cnpj)) {
    return { type: "warning", text: "O certificado é de outro CNPJ. A SEFAZ recusa as notas assinadas com ele." };
  }
  const days = DiffInDays(end, now);
  if (days <= WARN_DAYS) return { type: "warning", text: `O certificado vence em ${day}. Providencie a renovação.` };
  return { type: "success", text: `Certificado válido até ${day}.` };
}
