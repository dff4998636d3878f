/** What cannot be deleted: tanks and pumps with nozzles, which refer to them by number, and fuel that waits for its sale. */
import { AbastecimentoSchema } from "#schema/abastecimento/abastecimento_pb.js";
import { BicoSchema } from "#schema/bico/bico_pb.js";
import { BombaSchema, type BombaJson } from "#schema/bomba/bomba_pb.js";
import { TanqueSchema, type TanqueJson } from "#schema/tanque/tanque_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { livesOn } from "../../core/uses.ts";

for (const [of, at] of [
  [TanqueSchema, "numTanque"],
  [BombaSchema, "numBomba"],
] as const)
  livesOn({
    of,
    by: BicoSchema,
    at,
    named: ({ numero }: TanqueJson | BombaJson) => [numero],
    words: ["o bico", "bicos"],
  });

livesOn({
  of: ProdutoSchema,
  by: AbastecimentoSchema,
  at: "produtoId",
  only: [{ fieldName: "situacao", operator: "IN", value: "SITUACAO_PENDENTE,SITUACAO_EM_VENDA" }],
  words: ["um abastecimento a receber", "abastecimentos a receber"],
  remedy: "Receba-os ou exclua-os",
});
