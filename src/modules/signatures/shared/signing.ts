/** The documents that go out for signature: one row each, with who signs it. */
import type { OriginModuleJson, SendRequestJson, SignerJson, UploadJson } from "#schema/esign/esign_pb.js";
import type { PartyJson } from "#schema/legaldocs/text_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { findScreen } from "@/core/screens";

/**
 * The common shape of what the different services return. Legal documents bring number, title and
 * parties; the others bring numero or codigo and a pessoa, which for receipts is added by
 * withPeople.
 */
interface SigningRecord {
  id?: string;
  number?: number;
  numero?: number | string;
  codigo?: string;
  title?: string;
  parties?: PartyJson[];
  pessoa?: { nome?: string; email?: string; telefone?: string; cpfCnpj?: string };
  pessoaId?: string;
  pessoaNome?: string;
  pessoaCpfCnpj?: string;
}
/**
 * The services are cast to this type through unknown, so the compiler does not notice if one of
 * them lacks the method.
 */
export interface RecordService {
  crudListByIds: (ids: string[]) => Promise<SigningRecord[]>;
}

/**
 * One line of the sending list. The key joins module and record id, because ids are only compared
 * within a module. For legal documents parties holds the single signers, and signatario only their
 * texts joined for display.
 */
export interface SigningRow {
  key: string;
  module: OriginModuleJson;
  recordId: string;
  titulo: string;
  parties?: { name: string; email: string; phone: string }[];
  signatario: { name: string; email: string; phone: string; cpf: string };
  upload?: UploadJson;
  erro: string;
  /** Sent already: a retry leaves it out. */
  enviado?: boolean;
}

/**
 * Loads the screen by name and asks it for its lookup service. Both must exist: an unknown name,
 * or a screen without lookupService, fails here.
 */
const ofScreen = async (name: string): Promise<RecordService> =>
  (await findScreen(name)!()).lookupService!() as unknown as RecordService;

/** The services of all kinds of documents; each loads when it is first asked for. */
export const recordServices: Partial<
  Record<OriginModuleJson, { label: string; lookup: string; load: () => Promise<RecordService> }>
> = {
  ORIGIN_MODULE_ORDER: {
    label: "Pedido",
    lookup: "Pedido",
    // Imported on demand, so listing the kinds of documents does not load their modules.
    load: async () =>
      new (await import("@/modules/orders/shared/PedidoService")).PedidoService("ped") as unknown as RecordService,
  },
  ORIGIN_MODULE_CONTRACT: {
    label: "Contrato",
    lookup: "Contract",
    load: async () =>
      new (await import("@/modules/contracts/shared/ContractService")).ContractService() as unknown as RecordService,
  },
  ORIGIN_MODULE_SERVICE_ORDER: {
    label: "Ordem de serviço",
    lookup: "OrdemServico",
    load: async () =>
      new (
        await import("@/modules/orders/shared/OrdemServicoService")
      ).OrdemServicoService() as unknown as RecordService,
  },
  ORIGIN_MODULE_QUOTE: {
    label: "Orçamento",
    lookup: "Orcamento",
    // Quotes come from the same module as orders, but through a class of their own.
    load: async () =>
      new (await import("@/modules/orders/shared/PedidoService")).OrcamentoService() as unknown as RecordService,
  },
  ORIGIN_MODULE_DAILY_REPORT: { label: "Relatório diário", lookup: "Rdo", load: () => ofScreen("Rdo") },
  ORIGIN_MODULE_RECEIPT: { label: "Recibo", lookup: "Recibo", load: () => ofScreen("Recibo") },
  ORIGIN_MODULE_LEGAL_DOCUMENT: {
    label: "Contrato gerado",
    lookup: "LegalDocuments",
    load: async () => new (await import("./LegalServices")).LegalDocumentService() as unknown as RecordService,
  },
};

/** Receipts name the person alone; how he is reached stands in the register. */
export async function withPeople(
  receipts: SigningRecord[],
  readPeople: (ids: string[]) => Promise<PersonJson[]>,
): Promise<SigningRecord[]> {
  // Receipts without a person are left out and repeated ids merged: three receipts for the persons
  // 7, 7 and none ask for 7 alone.
  const ids = [...new Set(receipts.map(({ pessoaId }) => pessoaId).filter((id): id is string => Boolean(id)))];
  // Without any id nothing is read, and the map stays empty.
  const people = new Map((ids.length ? await readPeople(ids) : []).map((person) => [person.id, person]));
  return receipts.map((receipt) => {
    // E-mail and phone are sought separately, so they may come from two different contacts. A
    // person who was not found leaves both empty, but the receipt is kept.
    const contacts = people.get(receipt.pessoaId)?.contacts ?? [];
    const pessoa = {
      nome: receipt.pessoaNome,
      cpfCnpj: receipt.pessoaCpfCnpj,
      email: contacts.find(({ email }) => email)?.email ?? "",
      telefone: contacts.find(({ phone }) => phone)?.phone ?? "",
    };
    // A copy, so the receipts passed in stay unchanged.
    return { ...receipt, pessoa };
  });
}

/**
 * Legal documents can have several signers and take their own path; the other kinds have the one
 * person of the record.
 */
export function rowOf(module: OriginModuleJson, record: SigningRecord): SigningRow {
  const base = { key: `${module}:${record.id}`, module, recordId: record.id ?? "", erro: "" };
  if (module === "ORIGIN_MODULE_LEGAL_DOCUMENT") {
    // Parties marked as not signing are left out of both the list and the joined texts.
    const parties = (record.parties ?? [])
      .filter(({ notSigning }) => !notSigning)
      .map(({ name = "", email = "", phone = "" }) => ({ name, email, phone }));
    const all = (texts: string[]) => texts.join(", ");
    // For Ana with an e-mail and Rui without one, the e-mail text reads "ana@..., sem e-mail".
    // That is for reading, not for sending.
    return {
      ...base,
      parties,
      titulo: `Contrato gerado nº ${record.number} - ${record.title ?? ""}`,
      signatario: {
        name: all(parties.map(({ name }) => name)),
        email: all(parties.map(({ email }) => email || "sem e-mail")),
        phone: all(parties.map(({ phone }) => phone || "sem telefone")),
        cpf: "",
      },
    };
  }
  const { nome = "", email = "", telefone = "", cpfCnpj = "" } = record.pessoa ?? {};
  // The number comes before the code: a quote with numero 12 is titled "Orçamento nº 12", and one
  // with only a codigo shows that.
  return {
    ...base,
    titulo: `${recordServices[module]?.label ?? "Documento"} nº ${record.numero ?? record.codigo ?? ""}`,
    signatario: { name: nome, email, phone: telefone, cpf: cpfCnpj },
  };
}

/**
 * Turns a row into an item of the send request. The title goes along only with an uploaded file.
 * Legal documents send no signers, since their signatario holds joined names and placeholders
 * instead of one person's data.
 */
export const itemOf = ({
  module,
  recordId,
  titulo,
  upload,
  signatario,
}: SigningRow): NonNullable<SendRequestJson["items"]>[number] => ({
  module,
  recordId,
  title: upload ? titulo : "",
  ...(upload && { upload }),
  signers:
    module === "ORIGIN_MODULE_LEGAL_DOCUMENT"
      ? []
      : [{ ...signatario, role: "SIGNER_ROLE_PARTY" } satisfies SignerJson],
});
