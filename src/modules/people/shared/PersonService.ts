import { PersonService as calls } from "#schema/person/person_calls.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { ExportPersonsRequestJson, ImportRequestJson, PersonJson } from "#schema/person/person_pb.js";
import { type ImportAnswer, type ImportPart, readRefusal } from "@/core/kit/records/importTable";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { AnyRecord, ListParams } from "@/core/services/BaseService";
import { personFields } from "./fields";
import { historyTexts } from "../historyTexts";
import { PessoaContatoService, PessoaDependenteService, PessoaEnderecoService } from "../personLists";
import { roleNames } from "./roles";

/** Files with thousands of lines take their time. */
const FILE_TIMEOUT = 5 * 60_000;

const cityOf = ({ address = [] }: PersonJson) => [address[0]?.city, address[0]?.state].filter(Boolean).join(" / ");

/** A row in which nobody wrote anything, or from which everything was taken. */
const isBlank = (row: object) =>
  !Object.entries(row).some(
    ([member, value]) => typeof value === "string" && value.trim() !== "" && !/^id$|At$/.test(member),
  );

/** The register of everyone a company deals with. */
export class PersonService extends BaseCrudService<PersonJson> {
  readonly historyTexts = historyTexts;
  /** Lookups offer nobody who is inactive. */
  onlyActive = false;
  readonly addressSchema: PessoaEnderecoService;
  readonly contactSchema: PessoaContatoService;
  readonly dependentSchema: PessoaDependenteService;

  constructor() {
    super({
      calls,
      entityKey: "person",
      filterModule: "person",
      fields: personFields,
      findGridColumns: gridColumns(personFields, {
        name: { width: "*", minWidth: 240 },
        name2: { width: 190 },
        cpfCnpj: { width: 160 },
        tags: {
          caption: "Tipo",
          width: 150,
          allowSorting: false,
          calculateCellValue: (person) => roleNames(person).join(", "),
        },
        "contacts[*].phone": { width: 140, onCard: true, allowSorting: false },
        "address[*].city": { width: 170, allowSorting: false, calculateCellValue: cityOf },
        grupoNome: { width: 160, visible: false },
        codigo: { width: 90, visible: false },
        "cliente.vendedorNome": { width: 180, visible: false },
        "cliente.limiteCredito": { width: 130, visible: false },
        "cliente.saldoDevedor": { width: 130, visible: false },
      }),
      findFilters: [{ name: "main", label: "Buscar nome, CPF/CNPJ, telefone ou e-mail", type: "textbox" }],
    });
    this.addressSchema = new PessoaEnderecoService({ parent: this, parentField: "address" });
    this.contactSchema = new PessoaContatoService({ parent: this, parentField: "contacts" });
    this.dependentSchema = new PessoaDependenteService({ parent: this, parentField: "dependents" });
    this.setRecord();
  }

  getReportConfig = () => [{ grpcReportCategory: "person_relatorios" }];

  override getModel(): PersonJson {
    return { name: "", name2: "", cpfCnpj: "", status: "PERSON_STATUS_ACTIVE" };
  }

  /** Copies address and terms; documents, debts and the user account stay with the first person. */
  override cloneRecord(): void {
    super.cloneRecord();
    const own = {
      codigo: "",
      cpfCnpj: "",
      ident: "",
      identFree: false,
      ies: {},
      inscricaoMunicipal: "",
      usuarioId: "",
      usuarioNome: "",
      photoUrl: "",
      registrationNumber: "",
      driver: {},
    };
    Object.assign(this.record, own);
    Object.assign(this.record.cliente!, { saldoDevedor: 0 });
    // By their numbers card sales and commissions find the seller.
    Object.assign(this.record.vendedor!, { maquininhas: [] });
    for (const row of this.record.address!) row.stateIdent = "";
    this.selectChildrenData();
  }

  override setModel(person: PersonJson): void {
    for (const list of ["tags", "address", "contacts", "dependents"] as const) person[list] ??= [];
    for (const part of ["ies", "customFields", "cliente", "vendedor", "driver"] as const) person[part] ??= {};
    const carrier = (person.carrier ??= {});
    carrier.services ??= [];
    carrier.vehicles ??= [];
  }

  override prepareRecord(person: PersonJson): PersonJson {
    return {
      ...person,
      address: person.address?.filter((row) => !isBlank(row)),
      contacts: person.contacts?.filter((row) => !isBlank(row)),
    };
  }

  /** `type` asks for the people who hold a role, such as "customer". */
  override buildListRequest({ type, ...params }: ListParams): AnyRecord {
    const active = { fieldName: "status", fieldType: "SELECT", operator: "EQUALS", value: "PERSON_STATUS_ACTIVE" };
    // People asked for by id are answered, active or not.
    const conditions = this.onlyActive && !params.ids ? [...(params.conditions ?? []), active] : params.conditions;
    return {
      ...super.buildListRequest({ ...params, ...(conditions && { conditions }) }),
      ...(type ? { type } : {}),
      ...(this.onlyActive && params.main && { bestFirst: true }),
    };
  }

  /** People with this CPF or CNPJ. */
  listaPorDocumento(document: string, conditions: FilterConditionJson[] = []): Promise<PersonJson[]> {
    return this.crudList({ conditions: [{ fieldName: "cpfCnpj", value: document }, ...conditions], limit: 2 });
  }

  listaAtivosPorDocumento(document: string): Promise<PersonJson[]> {
    return this.listaPorDocumento(document, [{ fieldName: "status", value: "PERSON_STATUS_ACTIVE" }]);
  }

  /** Gives a seller to many customers. */
  async batchUpdate({ ids, seller }: { ids: string[]; seller: { id: string; name: string } }) {
    return this.call(calls.batchUpdate, { filter: { ids }, seller }, { timeout: FILE_TIMEOUT });
  }

  importFile(request: ImportRequestJson) {
    return this.call(calls.import, request, { timeout: FILE_TIMEOUT });
  }

  /** Imports some lines of a file; repeating them after a lost answer changes nothing. */
  async importPart(
    { text, fileName }: ImportPart,
    roles: Pick<ImportRequestJson, "cliente" | "fornecedor">,
  ): Promise<ImportAnswer> {
    const {
      error,
      successCount = 0,
      createdCount = 0,
      updatedCount: updated = 0,
      validationErrors = [],
    } = await this.importFile({
      fileString: text,
      fileName,
      ...roles,
    });
    if (error) throw new Error(error);
    const unchanged = successCount - createdCount - updated;
    return { created: createdCount, updated, unchanged, refused: validationErrors.map(readRefusal) };
  }

  async exportFile(request: ExportPersonsRequestJson) {
    return (await this.call(calls.export, request, { timeout: FILE_TIMEOUT })).export ?? {};
  }
}
