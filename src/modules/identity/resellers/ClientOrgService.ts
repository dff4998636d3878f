/*
 * Adapts the base company service to a list of clients by setting its calls, columns and filter in
 * the constructor. The ofMaker option changes one thing only, the extra column with the reseller.
 */
import { ClientService } from "#schema/org/client_calls.js";
import type { OrgJson } from "#schema/org/org_pb.js";
import { formatDocument } from "@/core/kit/company/document";
import { OrgService } from "@/modules/identity/shared/OrgService";

/** The companies that a reseller, or the maker, looks after. What is decided about them are calls of the base. */
export class ClientOrgService extends OrgService {
  /**
   * Without an argument ofMaker is false. The assignments follow super(), because this does not
   * exist before it.
   */
  constructor({ ofMaker = false } = {}) {
    super();
    this.calls = { list: ClientService.listClients };
    this.filterModule = "orgClient";
    this.findGridColumns = [
      { name: "name", caption: "Empresa", width: "*", minWidth: 220 },
      { name: "status", caption: "Situação", width: 120 },
      { name: "lastAccess", caption: "Último acesso", width: 140 },
      {
        name: "cpfCnpj",
        caption: "CNPJ/CPF",
        width: 160,
        // A company without a number is formatted as an empty text instead of undefined.
        calculateCellValue: ({ cpfCnpj }: OrgJson) => formatDocument(cpfCnpj ?? ""),
      },
      { name: "endCidade", caption: "Cidade", width: 160 },
      ...(ofMaker ? [{ name: "revendaNome", caption: "Revenda", width: 170 }] : []),
    ];
    this.findFilters = [{ name: "main", label: "Buscar nome, CNPJ ou código", type: "textbox" }];
  }
}
