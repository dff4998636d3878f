/*
 * Sets up the shared CRUD base for fill-ups: the generated calls, the fields, the grid's columns
 * and one text filter go up through the constructor. It adds no calls of its own. The same field
 * list feeds both the record and the grid, so a change to `fillUpFields` reaches both.
 */
import { AbastecimentoService as calls } from "#schema/abastecimento/abastecimento_calls.js";
import type { AbastecimentoJson } from "#schema/abastecimento/abastecimento_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { fillUpFields } from "./shared/fields";

/** What left the pumps. It is put right while it waits; calibrations are noted through `PistaService`. */
export class AbastecimentoService extends BaseCrudService<AbastecimentoJson> {
  constructor() {
    super({
      calls,
      entityKey: "abastecimento",
      filterModule: "abastecimento",
      fields: fillUpFields,
      findGridColumns: gridColumns(fillUpFields, {
        dataHora: { width: 165, onCard: true },
        numBico: { width: 70, onCard: true },
        produtoNome: { width: "*", minWidth: 150 },
        volume: { type: "currency-no-symbol", width: 100, onCard: true },
        precoUnitario: { width: 120 },
        valorTotal: { width: 110 },
        situacao: { width: 110, onCard: true },
        frentistaNome: { width: 150 },
        postoPlaca: { width: 100 },
        pedidoNumero: { width: 90 },
        bloqueio: { width: 220 },
      }),
      findFilters: [
        { name: "main", label: "Consulta por combustível, frentista ou placa", type: "textbox", width: "400px" },
      ],
    });
    // Has to follow `super`, before which there is no `this`.
    this.setRecord();
  }

  /**
   * A new record starts without defaults, so code that reads one must expect each member to be
   * missing.
   */
  override getModel(): AbastecimentoJson {
    return {};
  }
}
