import { SpedFiscalService as calls } from "#schema/spedfiscal/spedfiscal_calls.js";
import type { GeraResponseJson, SpedFiscalJson } from "#schema/spedfiscal/spedfiscal_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { type Fields, OF } from "@/core/fields/fields";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { dayText } from "@/core/money/days";
import { OnceKeys } from "@/core/services/once";

/** A month with many notes takes a while. */
const LONG = 300_000;

export const purposes = [
  { value: "0", text: "Original" },
  { value: "1", text: "Substituto" },
];

export const spedFields = {
  [OF]: "spedfiscal.SpedFiscal",
  competencia: { caption: "Mês", show: dayText },
  finalidade: { caption: "Finalidade", options: purposes.map(({ value, text }) => ({ value, label: text })) },
  perfil: { caption: "Perfil" },
  geradoEm: { caption: "Gerado em", type: "datetime" },
  quantidadeNotas: { caption: "Notas", type: "number" },
  enviadoContadorEm: { caption: "Enviado ao contador", type: "datetime" },
  obs: { caption: "Observações" },
} satisfies Fields<SpedFiscalJson>;

const lastMonth = () => {
  const date = new Date();
  date.setDate(0);
  return `${date.getFullYear()}-${String(date.getMonth() + 1).padStart(2, "0")}`;
};

export class SpedFiscalService extends BaseCrudService<SpedFiscalJson> {
  private readonly once = new OnceKeys();

  constructor() {
    super({
      calls,
      entityKey: "spedFiscal",
      filterModule: "spedfiscal",
      fields: spedFields,
      findGridColumns: gridColumns(spedFields, {
        competencia: { width: 110 },
        finalidade: { width: 130 },
        geradoEm: { width: 170 },
        quantidadeNotas: { width: 100 },
        enviadoContadorEm: { width: 190 },
        obs: { width: "*", minWidth: 160 },
      }),
      findFilters: [],
    });
    this.setRecord();
  }

  override getModel(): SpedFiscalJson {
    return { competencia: lastMonth(), finalidade: "0", perfil: "A", obs: "" };
  }

  /** Makes the file anew; the record takes its name and place if it is still the open one. */
  async gerarSpedFiscal(): Promise<GeraResponseJson> {
    const { id = "" } = this.record;
    const answer = await this.call(calls.gera, { id }, { timeout: LONG });
    this.take(answer.spedFiscal);
    return answer;
  }

  async enviarSpedFiscal(email: string, nomeDestinatario = ""): Promise<void> {
    const { id = "", geradoEm } = this.record;
    // A file that was made anew is another e-mail.
    const once = this.once.ofMessage("email", id, email, geradoEm);
    this.take((await this.call(calls.enviarEmail, { id, email, nomeDestinatario }, { once })).spedFiscal);
  }

  private take(saved?: SpedFiscalJson): void {
    if (saved && saved.id === this.record.id) this.setRecord(saved);
  }
}
