/** Production printers: their addresses, and the groups that would be left without one. */
import { isIP } from "node:net";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { ImpressoraSchema, ImpressoraService, type ImpressoraJson } from "#schema/impressora/impressora_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";

/** What looks like an IP address has to be one; names are found by the network. */
function demandHost({ host = "" }: ImpressoraJson = {}): void {
  if (/^[\d.]+$/.test(host.trim()) && !isIP(host.trim()))
    throw invalid(
      `${host} não é um endereço de rede. Cada parte vai de 0 a 255, como em 192.168.0.50.`,
      "impressora.host",
    );
}

// The check throws before generic is called, so a refused address never reaches it.
rule(ImpressoraService.method.createImpressora, (request, _context, generic) => {
  demandHost(request.impressora);
  return generic(request);
});
rule(ImpressoraService.method.updateImpressora, (request, _context, generic) => {
  demandHost(request.impressora);
  return generic(request);
});

rule(ImpressoraService.method.deleteImpressora, (request, context, generic) => {
  const printers = context.records(ImpressoraSchema);
  const { id, nome, grupo = "" } = printers.get(request.id!);
  // Only other active printers can take over the group, so deleting an inactive printer is also
  // checked when no active one remains. An empty grupo skips the search.
  const isLast = grupo && !printers.list({ match: { grupo, ativo: true } }).some((other) => other.id !== id);
  const match = { grupoProducao: grupo };
  // One match is enough to refuse and to name in the message; products are searched only when no
  // category uses the group.
  const user =
    isLast && (context.records(CategoriaSchema).first({ match }) ?? context.records(ProdutoSchema).first({ match }));
  if (user)
    throw invalid(
      `"${nome}" é a última impressora do grupo ${grupo}, e ${user.nome} sai nele. Dê o grupo a outra impressora antes de excluir.`,
    );
  return generic(request);
});
