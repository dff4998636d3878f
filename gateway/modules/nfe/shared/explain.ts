import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { askAi, defineAi } from "../../ai/shared/askAi.ts";

const shape = { explicacao: "", acoes: [""], gravidade: "" };

/** Help for the most frequent rejections, found by words of the official text. */
const advice: [RegExp, string, string[], string][] = [
  [
    /duplicidade/i,
    "A SEFAZ já recebeu uma nota com este número e série.",
    [
      "Consulte a situação da nota antes de emitir de novo.",
      "Se o número foi usado por outro sistema, ajuste a numeração nas configurações fiscais.",
    ],
    "warning",
  ],
  [
    /ncm/i,
    "O NCM de um dos itens não existe mais ou não vale para esta operação.",
    ["Abra o produto e escolha um NCM vigente.", "Autorize a nota de novo: ela segue o cadastro corrigido."],
    "warning",
  ],
  [
    /inscri[çc][ãa]o estadual|\bie\b/i,
    "A inscrição estadual informada não confere com o cadastro da SEFAZ.",
    [
      "Confira a inscrição estadual no cadastro do cliente.",
      "Se ele não é contribuinte, marque-o como isento ou não contribuinte.",
    ],
    "warning",
  ],
  [
    /cnpj|cpf/i,
    "O CPF ou CNPJ informado não é aceito.",
    ["Confira o documento no cadastro do cliente.", "Consulte a situação do CNPJ na Receita Federal."],
    "warning",
  ],
  [
    /certificado|assinatura/i,
    "O certificado digital não foi aceito.",
    ["Confira a validade do certificado nas configurações fiscais.", "Instale o certificado renovado e tente de novo."],
    "critical",
  ],
  [
    /cfop/i,
    "O CFOP não combina com a operação, como uma venda para outro estado com código de dentro do estado.",
    ["Confira o estado do cliente.", "Corrija a tributação do produto ou o CFOP do item."],
    "warning",
  ],
  [
    /cest/i,
    "Falta o CEST de um produto com substituição tributária, ou ele não combina com o NCM.",
    ["Preencha o CEST no cadastro do produto."],
    "warning",
  ],
  [
    /total|soma|valor/i,
    "Um valor da nota não fecha com a soma dos itens.",
    ["Confira descontos, frete e impostos dos itens.", "Salve a nota para que os totais sejam refeitos."],
    "warning",
  ],
];

const explainRejection = defineAi({
  id: "nfe.rejeicao",
  title: "Explicação de rejeições fiscais",
  instruction:
    "Explique a quem não é contador, em poucas frases, por que a SEFAZ ou a prefeitura rejeitou o documento. Em acoes, os passos no sistema para corrigir. Em gravidade, info, warning ou critical.",
  shape,
  play: ({ mensagem }: { codigo: string; mensagem: string; documento: string }) => {
    const [, explicacao = "", acoes = [], gravidade = "warning"] = advice.find(([words]) => words.test(mensagem)) ?? [];
    return explicacao
      ? { explicacao, acoes, gravidade }
      : {
          explicacao: `O documento foi recusado com este motivo: ${mensagem}`,
          acoes: [
            "Corrija o que a mensagem cita e autorize de novo.",
            "Se a dúvida continuar, mostre a mensagem ao seu contador.",
          ],
          gravidade,
        };
  },
});

/** Has an AI explain a rejection. `documento` names the document for the user ("A NF-e 12"). */
export async function explain(
  context: Context,
  documento: string,
  { codigo = "", mensagem = "" }: { codigo?: string; mensagem?: string } = {},
  integrationId?: string,
) {
  if (!mensagem) throw invalid(`${documento} não tem nenhuma rejeição para explicar.`);
  const { explicacao, acoes, gravidade } = await askAi(
    context,
    explainRejection,
    { codigo, mensagem, documento },
    { integrationId },
  );
  return {
    cstat: codigo,
    originalMessage: mensagem,
    explanation: explicacao,
    recommendedActions: acoes,
    severity: gravidade,
  };
}
