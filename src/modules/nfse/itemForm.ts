/** What follows when a service or a service code is chosen for a line of a note. */
import type { ServicoItemJson } from "#schema/nfse/nfse_pb.js";
import type { ServicoJson as CodeJson } from "#schema/nfseservico/nfseservico_pb.js";
import type { ServicoJson } from "#schema/servico/servico_pb.js";
import type { CodigoServicoNfseJson } from "#schema/config/fiscal_pb.js";
import { codesOf, type NfseServicoItemService } from "./shared/NfseService";

/** Takes name, price and codes from the service; one without a code takes the company's. */
export async function chooseService(
  rows: Pick<NfseServicoItemService, "record">,
  service: ServicoJson,
  usual: CodigoServicoNfseJson = {},
  find = codesOf,
): Promise<void> {
  const item = rows.record;
  item.servicoId = service.id;
  item.servicoNome = service.nome;
  item.un = service.un || item.un;
  if (Number(service.valorVenda) > 0) item.valorUnitario = service.valorVenda;
  const own = service.tributacao;
  const source = !own?.codigoServicoCodigo && usual.codigoServicoCodigo ? usual : own;
  if (!source) return;
  const {
    cnaeCodigo: cnae = "",
    codigoServicoCodigo: codigoServico = "",
    codigoServicoNome: descricaoServico = "",
    codigoServicoId = "",
    codigoNbs,
  } = source;
  // Clear the codes of the service before, even if the look-up below fails: the server fills them in as well.
  Object.assign(item, {
    cnae,
    codigoServico,
    descricaoServico,
    codigoServicoId,
    codigoTributacaoNacional: "",
    codigoTributacaoMunicipal: "",
    codigoNbs: "",
  });
  if (!codigoServicoId) return;
  try {
    const codes = await find(codigoServicoId, codigoNbs);
    if (codes && rows.record === item && item.servicoId === service.id && item.codigoServicoId === codigoServicoId)
      Object.assign(item, codes);
  } catch (error) {
    console.error("Erro ao buscar dados do NfseServico:", error);
  }
}

/** CNAE and NBS stay as they were. */
export function chooseCode(item: ServicoItemJson, entry: CodeJson | null): void {
  Object.assign(item, {
    codigoServicoId: entry?.id ?? "",
    codigoServico: entry?.codigo ?? "",
    descricaoServico: entry?.nome ?? "",
    codigoTributacaoNacional: entry?.listaNacional?.codigoTributacaoNacional ?? "",
    codigoTributacaoMunicipal: entry?.codigoTributacaoMunicipal ?? "",
  });
}
