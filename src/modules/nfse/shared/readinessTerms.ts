import type { ConfigJson } from "#schema/config/config_pb.js";
import { ServicoService as services } from "#schema/servico/servico_calls.js";
import type { ReadinessOptions } from "@/modules/tax/shared/readiness";
import { NfseService } from "./NfseService";

/** What the company's city asks for, and how many services have no code of their own. */
export async function serviceNoteTerms({ endCidadeCodigo }: ConfigJson): Promise<ReadinessOptions> {
  const service = new NfseService();
  const [city, { servicoList = [] }] = await Promise.all([
    service.verificaCidadeSuportada(endCidadeCodigo),
    service.call(services.list, { filter: { limit: 500 } }),
  ]);
  return {
    provedor: city?.provedor ?? (endCidadeCodigo ? "nao_suportado" : undefined),
    exigeUsuario: Boolean(city?.exigeUsuarioWebservice),
    exigeSenha: Boolean(city?.exigeSenhaWebservice),
    servicosSemCodigo: servicoList.filter(({ tributacao }) => !tributacao?.codigoServicoCodigo).length,
  };
}
