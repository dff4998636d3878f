import { CceService as calls } from "#schema/cce/cce_calls.js";
import type { CceJson } from "#schema/cce/cce_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { AnyRecord, ListParams } from "@/core/services/BaseService";
import { errorRecord, orAsItStands } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import { cleanKey } from "./shared/accessKey";
import { letterFields } from "./shared/letterFields";

/** Correction letters of notes that the authority has authorised. */
export class CceService extends BaseCrudService<CceJson> {
  private readonly mails = new OnceKeys();
  /** New letters correct this note. */
  chave = "";
  /** What the last letter of that note says: a new one replaces it, so it starts from there. */
  textoAnterior = "";

  constructor() {
    super({
      calls,
      entityKey: "cce",
      filterModule: "cce",
      fields: letterFields,
      findGridColumns: gridColumns(letterFields, {
        situacao: { width: 140 },
        nfeNumero: { width: 90, alignment: "left" },
        sequencia: { width: 90, alignment: "left" },
        correcao: { width: "*", minWidth: 220, openRecordLink: true },
        pessoaNome: { width: 220 },
        dataHoraEvento: { width: 150 },
      }),
    });
  }

  override getModel(): CceJson {
    return { chave: this.chave, correcao: this.textoAnterior };
  }

  /** Remembers the text of the last authorised letter, which a new one has to repeat. */
  notaUltimaCarta(letters: readonly CceJson[]): void {
    const registered = letters
      .filter(({ situacao }) => situacao === "AUTORIZADA")
      .toSorted((a, b) => (a.sequencia ?? 0) - (b.sequencia ?? 0));
    this.textoAnterior = registered.at(-1)?.correcao ?? "";
  }

  /** Where the note is named in the letter itself, its last one is looked up then. What was typed stays. */
  async repeteUltimaCarta(): Promise<void> {
    const chave = cleanKey(this.record.chave);
    const isEmpty = () => !this.record.id && !this.record.correcao && cleanKey(this.record.chave) === chave;
    if (this.chave || chave.length !== 44 || !isEmpty()) return;
    this.notaUltimaCarta(await this.crudList({ chave }));
    if (isEmpty()) this.record.correcao = this.textoAnterior;
    // The next letter may be about another note.
    this.textoAnterior = "";
  }

  override buildListRequest({ chave, ...params }: ListParams): AnyRecord {
    const conditions = [
      ...((params.conditions as object[] | undefined) ?? []),
      ...(chave ? [{ fieldName: "chave", operator: "EQUALS", value: String(chave) }] : []),
    ];
    return super.buildListRequest({ ...params, conditions });
  }

  /** Sends the open letter to the authority. */
  async envia(): Promise<void> {
    const { id } = this.record;
    const { cce = {} } = await orAsItStands(
      () => this.call(calls.envia, { id }, { timeout: 60_000 }),
      () => this.call(calls.get, { id }, { skipDedup: true }),
    );
    if (cce.situacao !== "AUTORIZADA")
      throw errorRecord(
        "O servidor não respondeu a tempo. Envie a carta de novo para saber: ela não é registrada duas vezes.",
      );
    this.mergeRecord(cce);
    if (this.chave) this.textoAnterior = cce.correcao ?? "";
  }

  /** What the report viewer shows; of the open letter when no id is given. */
  async imprimir(id = this.record.id): Promise<{ data: string }> {
    const { response } = await this.call(calls.imprimir, { id });
    return { data: response?.data ?? "" };
  }

  async enviaPorEmail(email: string): Promise<void> {
    const { id } = this.record;
    await this.call(calls.enviaPdfEmail, { id, email }, { once: this.mails.ofMessage(id, email) });
  }
}
