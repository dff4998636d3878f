/*
 * Sets up the shared CRUD base for attendants and adds a lookup by credential. The lookup goes
 * straight to its own server call and passes through worded, so a failure arrives as an error with
 * a readable message.
 */
import { FrentistaService as calls } from "#schema/frentista/frentista_calls.js";
import type { FrentistaJson } from "#schema/frentista/frentista_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { worded } from "./failures";
import { attendantFields } from "./fields";

export class FrentistaService extends BaseCrudService<FrentistaJson> {
  constructor() {
    super({
      calls,
      entityKey: "frentista",
      filterModule: "frentista",
      fields: attendantFields,
      findGridColumns: gridColumns(attendantFields, {
        pessoaNome: { caption: "Frentista", width: "*", minWidth: 200 },
        codigo: { width: 160 },
        temCredencial: { width: 130 },
        inativo: { width: 100 },
      }),
      findFilters: [{ name: "main", label: "Consulta por nome ou código", type: "textbox", width: "400px" }],
    });
    this.setRecord();
  }

  override getModel(): FrentistaJson {
    // The blank record has room for the credential itself, while the search grid shows just
    // temCredencial, whether there is one.
    return { pessoaId: "", pessoaNome: "", codigo: "", credencial: "", inativo: false };
  }

  /** Whose credential it is. */
  identifica(credencial: string): Promise<FrentistaJson | undefined> {
    // Resolves to undefined when the answer names no attendant; a failed call rejects instead, so
    // callers have two cases to handle.
    return worded(
      "Falha ao identificar o frentista",
      async () => (await this.call(calls.identifica, { credencial })).frentista,
    );
  }
}
