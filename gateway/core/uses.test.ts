import "./zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { DescMessage } from "@bufbuild/protobuf";
import { AcompanhamentoSchema } from "#schema/acompanhamento/acompanhamento_pb.js";
import { BicoSchema } from "#schema/bico/bico_pb.js";
import { BombaSchema } from "#schema/bomba/bomba_pb.js";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { TransactionSchema } from "#schema/checkout/checkout_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import { FabricanteSchema } from "#schema/fabricante/fabricante_pb.js";
import { GrupoPessoaSchema } from "#schema/grupopessoa/grupopessoa_pb.js";
import { ImpressoraSchema } from "#schema/impressora/impressora_pb.js";
import { ServicoSchema as ServiceCodeSchema } from "#schema/nfseservico/nfseservico_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { TeamSchema } from "#schema/sales/team/team_pb.js";
import { GoalSchema } from "#schema/salestarget/salestarget_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { TanqueSchema } from "#schema/tanque/tanque_pb.js";
import type { Context } from "./context.ts";
import type { JsonObject } from "./protoJson.ts";
import { actionOf, registers, routeOf } from "./schema.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "./testCompanies.ts";

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
});
afterAll(() => shop.close());

function remove(record: DescMessage, id: string): Promise<string> {
  const [service] = [...registers].find(([, register]) => register.record === record)!;
  const { verb, path } = routeOf(service.methods.find((method) => actionOf(method, record) === "delete")!);
  return outcome(shop.call(ana, verb, path.replace("{id}", id), { id }));
}

let place = 990100;
const PENDING = { status: "TRANSACTION_STATUS_PENDING" };

it.each<[DescMessage, DescMessage, (id: string) => JsonObject]>([
  [CategoriaSchema, ProdutoSchema, (categoriaId) => ({ nome: "Café", categoriaId })],
  [ImpressoraSchema, ProdutoSchema, (impressoraId) => ({ nome: "Pizza", impressoraId })],
  [ProdutoSchema, ProdutoSchema, (itemId) => ({ nome: "Cesta", composto: true, composicao: [{ itemId }] })],
  [GrupoPessoaSchema, TabelaPrecoSchema, (grupoId) => ({ nome: "Atacado", grupos: [{ grupoId }] })],
  [CaixaSchema, PaymentMethodSchema, (caixaId) => ({ nome: "Pix", tipoPagamento: "PIX", caixaId })],
  [
    PaymentMethodSchema,
    ConvenioSchema,
    (formaPagamentoId) => ({ pessoaId: "rita", pessoaNome: "Frota Azul", formaPagamentoId }),
  ],
  [PersonSchema, PersonSchema, (vendedorId) => ({ name: "Padaria", cliente: { vendedorId } })],
  [PersonSchema, PaymentMethodSchema, (adquirenteId) => ({ nome: "Débito", adquirenteId })],
  [FabricanteSchema, TabelaPrecoSchema, (fabricanteId) => ({ nome: "Atacado", itens: [{ fabricanteId }] })],
  [TabelaPrecoSchema, DescontoSchema, (id) => ({ nome: "Atacado", tabelasPreco: [id] })],
  [TanqueSchema, BicoSchema, () => ({ numero: 3, numTanque: "77" })],
  [BombaSchema, BicoSchema, () => ({ numero: 3, numBomba: "77" })],
  [AcompanhamentoSchema, PedidoSchema, () => ({ tipo: "ped", situacao: "PENDENTE", acompanhamento: { id: "wash" } })],
  [ServiceCodeSchema, ServicoSchema, (codigoServicoId) => ({ nome: "Poda", tributacao: { codigoServicoId } })],
  [PaymentMethodSchema, TransactionSchema, (paymentMethodId) => ({ ...PENDING, number: 5, paymentMethodId })],
  [
    PaymentMethodSchema,
    PedidoSchema,
    (paymentMethodId) => ({
      tipo: "ped",
      situacao: "PENDENTE",
      transactionsOnline: { paymentMethods: [{ paymentMethodId }] },
    }),
  ],
  [ServicoSchema, PedidoSchema, (servicoId) => ({ tipo: "os", situacao: "PENDENTE", servicos: [{ servicoId }] })],
  [TeamSchema, GoalSchema, (teamId) => ({ name: "Janeiro", teamId })],
])("a user can't delete what others live on: %o", async (record, follower, follows) => {
  const id = String((place += 1)).padStart(24, "0");
  const members = {
    nome: "Usado",
    name: "Usado",
    numero: record === BombaSchema ? "77" : 77,
    etapas: [{ id: "wash" }],
    codigo: "9901",
    porta: 9100,
    codigoNacional: id.slice(-6),
  };
  ana.records(record).create(members as never, id);
  const user = ana.records(follower).create(follows(id) as never) as { id?: string };
  expect(await remove(record, id)).toMatch(/está em uso: .+ antes de excluir/);
  ana.records(follower).remove(user.id!);
  expect([await remove(record, id), ana.records(record).find(id)]).toEqual(["done", undefined]);
});
