/*
 * Lists carteiras through the shared CRUD base and draws two of their cells, the bank's mark and
 * the badges of their state. It also sets the defaults of a new one.
 */
import type { CarteiraJson } from "#schema/carteira/carteira_pb.js";
import { CarteiraService as calls } from "#schema/carteira/carteira_calls.js";
import { statusBadgeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { bancoIcone } from "./bancoIcone";

export class CarteiraService extends BaseCrudService<CarteiraJson> {
  constructor() {
    super({
      calls,
      entityKey: "carteira",
      filterModule: "carteira",
      findGridColumns: [
        { name: "nome", caption: "Carteira", width: "*", minWidth: 160 },
        { name: "banco", caption: "Banco", width: 120 },
        { name: "agencia", caption: "Agência", width: 100 },
        { name: "conta", caption: "Conta", width: 130 },
        { name: "convenio", caption: "Convênio", width: 120 },
        { name: "inativa", caption: "Situação", width: 150 },
      ],
      findFilters: [{ name: "main", label: "Buscar carteira", type: "textbox" }],
    });
    this.setRecord();
  }

  styleCell = (field: string, { banco, inativa, padrao }: CarteiraJson): string | undefined => {
    // The code serves twice: it picks the mark and is the text beside it, so a bank without a mark
    // still shows its code.
    if (field === "banco") return bancoIcone(banco, banco);
    // A missing inativa counts as active. "Padrão" is added only to an active carteira; an
    // inactive one shows a single badge even if padrao is set.
    if (field === "inativa")
      return inativa
        ? statusBadgeHtml("Inativa")
        : `${statusBadgeHtml("Ativa", "success")}${padrao ? ` ${statusBadgeHtml("Padrão", "info")}` : ""}`;
    return undefined;
  };

  override getModel(): CarteiraJson {
    return { nome: "", banco: "", agencia: "", conta: "", multaPercentual: 2, jurosMesPercentual: 1 };
  }
}
