/** What is done with one fiscal note, named by its id. The answer is the note as it then stands, which is put nowhere. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { NfceService as nfce, NfeEntradaService as entrada, NfeService as nfe } from "#schema/nfe/service_calls.js";
import type { DanfeResponseJson, EmitirNfeRequestJson } from "#schema/nfe/service_pb.js";
import { errorRecord, orAsItStands } from "@/core/services/errors";
import type { ServiceTransport } from "@/core/services/ServiceTransport";
import { askingForGoods } from "@/modules/stock/shared/sameGoods";
import { noteKinds, type TipoDocumento } from "./noteKinds";

/** The calls of each family of notes. */
export const methodsOf: Record<TipoDocumento, typeof nfe | typeof nfce | typeof entrada> = {
  nfe,
  nfce,
  nfeentrada: entrada,
};

/** The authority may take its time, and a second note for the same sale is worse than waiting. */
export const LONG = 60_000;

type Step = () => Promise<{ nfe?: NfeJson }>;

export function noteCalls(server: Pick<ServiceTransport, "call">, kind: TipoDocumento) {
  const methods = methodsOf[kind];
  const own = (): typeof nfe | typeof nfce => {
    if (noteKinds[kind].isIncoming) throw errorRecord("Esta operação é de notas emitidas pela empresa.");
    return methods as typeof nfe;
  };

  /** Where the answer was lost, the note tells what became of the step. */
  const surely = async (id: string, step: Step): Promise<NfeJson> =>
    (await orAsItStands(step, () => server.call(methods.get, { id }, { skipDedup: true }))).nfe!;

  /** A step that leaves the note in this situation. */
  async function reaching(situacao: string, id: string, step: Step): Promise<NfeJson> {
    const note = await surely(id, step);
    if (note.situacao === situacao) return note;
    throw errorRecord(
      `O servidor não respondeu a tempo, e a nota continua ${note.situacao}. Tente novamente: nada é feito duas vezes.`,
    );
  }

  return {
    methods,
    own,
    reaching,
    /** `seen`: what the page shows; another note than that is not sent. */
    issue: (id: string, seen: Pick<EmitirNfeRequestJson, "totalVisto" | "destinatarioVisto"> = {}) =>
      askingForGoods((same) =>
        surely(id, () =>
          server.call(own().emitir, { id, idempotencyKey: id, ...seen, ...same }, { timeout: LONG, skipDedup: true }),
        ),
      ),
    cancel: (id: string, motivoCancelamento: string) =>
      reaching("CANCELADA", id, () => server.call(own().cancelar, { id, motivoCancelamento }, { timeout: LONG })),
    print: (id: string): Promise<DanfeResponseJson> =>
      server.call(methods.danfe, { ids: [id], danfeTipo: "DANFE_TIPO_REPORT" }, { skipDedup: true }),
  };
}
