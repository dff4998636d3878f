/** Sample conversations between a small delicatessen and its customers. */
import type { photos } from "./sampleFiles.ts";

/**
 * Holds fixed data: conversations as ordered lines, and pairs of shortcut and message for quick
 * replies. The helpers they and us set the side and the text of a line, and take extras such as a
 * photo or a reaction as a second argument. Nothing is sent or stored here. Photos are named by
 * key through a type-only import, so loading this module does not draw them.
 */
export interface Line {
  by: "customer" | "us";
  text?: string;
  /**
   * A key of photos, not a file name: "cheese" stands for the attachment "queijo.png". Renaming a
   * key there fails the type check here.
   */
  photo?: keyof typeof photos;
  /** What the voice message says, as text. */
  hasVoice?: string;
  /** The other side's reaction. */
  reaction?: string;
  /**
   * The type allows true or absence, not false. It marks a remark about the customer rather than
   * words to him, as in the talk about the cheese order, yet such a line is still by "us".
   */
  note?: true;
  /**
   * The reason why the line did not get through, as text. In "Endereço" the customer then asks
   * "Oi?", and the address follows again as a line of its own.
   */
  failed?: string;
}

/**
 * The extras are spread last, so they would win over the side and text set before them. With {
 * photo: "cheese" } the result has by "customer", the text and the photo.
 */
const they = (text: string, more: Partial<Line> = {}): Line => ({ by: "customer", text, ...more });
/**
 * A reaction given here is the customer's, because it belongs to the side that did not write the
 * line.
 */
const us = (text: string, more: Partial<Line> = {}): Line => ({ by: "us", text, ...more });

/**
 * Lines stand in the order in which they were said, and one side may have several in a row: the
 * photo of the cheese is followed by "Três peças" from the same customer. A talk without tags
 * still needs an empty list.
 */
export const talks: { title: string; tags: string[]; lines: Line[] }[] = [
  {
    title: "Horário de sábado",
    tags: [],
    lines: [
      they("Bom dia! Vocês abrem no sábado?"),
      us("Bom dia! Abrimos sim, das 8h às 13h."),
      they("Ótimo, passo aí de manhã"),
      us("Esperamos por você!", { reaction: "👍" }),
    ],
  },
  {
    title: "Encomenda de queijos",
    tags: ["ENCOMENDA"],
    lines: [
      they("Quero encomendar queijo canastra para o dia 24"),
      us("Claro! Meia-cura ou curado? E quantas peças?"),
      they("Igual a este da foto", { photo: "cheese" }),
      they("Três peças"),
      us("Este é o curado de 60 dias. Três peças ficam em R$ 267,00. Separo para você?"),
      they("Pode separar, pago no Pix"),
      us("Cliente antiga: manter o preço da última compra", { note: true }),
    ],
  },
  {
    title: "Entrega atrasada",
    tags: ["ENTREGA"],
    lines: [
      they("Meu pedido ainda não chegou"),
      they("", { hasVoice: "Oi, tudo bem? O pedido era para ontem e até agora nada. Pode ver para mim, por favor?" }),
      us("Vou ver agora com o entregador."),
      us("Ele sai da loja às 15h e chega até as 16h."),
      they("Tá bom, obrigado"),
    ],
  },
  {
    title: "Caixa amassada",
    tags: ["TROCA"],
    lines: [
      they("A caixa chegou amassada", { photo: "box" }),
      us("Que pena! O conteúdo está inteiro?"),
      they("Dois potes de doce quebraram"),
      us("Mandamos outros dois amanhã, sem custo.", { reaction: "❤️" }),
    ],
  },
  {
    title: "Segunda via do boleto",
    tags: ["FINANCEIRO"],
    lines: [
      they("Preciso da segunda via do boleto deste mês"),
      us("Qual é o CNPJ da empresa?"),
      they("Está no pedido de ontem"),
      us("Encontrei. O boleto novo vence na sexta-feira."),
      they("Recebi, obrigada!"),
    ],
  },
  {
    title: "Preço do café",
    tags: [],
    lines: [
      they("Quanto está o café em grãos de 1 kg?"),
      us("O do Cerrado está em *R$ 78,90*, e o da Mantiqueira em *R$ 92,00*."),
      they("Vocês moem na hora?"),
      us("Moemos sim, para coador, italiana ou prensa."),
    ],
  },
  {
    title: "Cesta de presente",
    tags: ["ENCOMENDA"],
    lines: [
      they("Montam cesta de presente para empresa? Seriam 40"),
      us("Montamos! Temos de R$ 95 a R$ 320. Quer que eu mande o catálogo?"),
      they("Quero, por favor"),
      us("Segue o catálogo: https://loja.serraazul.example/cestas"),
      they("Vou ver com a diretoria e volto a falar"),
    ],
  },
  {
    title: "Endereço",
    tags: [],
    lines: [
      they("Onde fica a loja?"),
      us("Na Rua da Bahia, 850, no Centro. Há estacionamento ao lado.", { failed: "Celular fora de alcance." }),
      they("Oi?"),
      us("Rua da Bahia, 850, no Centro."),
    ],
  },
];

/**
 * Pairs rather than an object, because shortcuts repeat: "oi", "entrega", "troca", "aguarde" and
 * "obrigado" have two messages each, and an object keyed by shortcut would keep only the last.
 * Shortcuts are in lower case without spaces or accents, such as "cafe". The address, the Saturday
 * hours and the lowest basket price also occur in the talks above, so change them in both places.
 */
export const quickReplies: [shortcut: string, message: string][] = [
  ["oi", "Olá! Em que posso ajudar?"],
  ["oi", "Oi! Tudo bem? Como posso ajudar?"],
  ["bomdia", "Bom dia! Em que posso ajudar?"],
  ["boatarde", "Boa tarde! Em que posso ajudar?"],
  ["horario", "Atendemos de segunda a sexta, das 8h às 18h, e aos sábados, das 8h às 13h."],
  ["endereco", "Estamos na Rua da Bahia, 850, no Centro. Há estacionamento ao lado."],
  ["entrega", "Entregamos em toda a cidade no mesmo dia, para pedidos feitos até as 14h."],
  ["entrega", "O frete é grátis acima de R$ 150."],
  ["prazo", "O prazo de entrega é de até 2 dias úteis."],
  ["pix", "Aceitamos Pix, cartão e dinheiro. A chave Pix vai junto com o pedido."],
  ["cartao", "No cartão, parcelamos em até 3 vezes sem juros."],
  ["boleto", "Para empresas cadastradas, faturamos com boleto de 14 dias."],
  ["nota", "A nota fiscal vai por e-mail assim que o pedido é fechado."],
  ["troca", "Trocamos em até 7 dias. Traga o produto e a nota."],
  ["troca", "Sentimos muito! Pode mandar uma foto do produto?"],
  ["aguarde", "Só um instante, vou verificar para você."],
  ["aguarde", "Obrigado por esperar!"],
  ["retorno", "Vou conferir com a equipe e volto a falar ainda hoje."],
  ["dados", "Pode me passar o nome completo e o CPF ou CNPJ?"],
  ["cep", "Qual é o CEP da entrega?"],
  ["pedido", "Qual é o número do pedido?"],
  ["separado", "Seu pedido está separado e já pode ser retirado."],
  ["saiu", "Seu pedido saiu para entrega."],
  ["cesta", "Montamos cestas a partir de R$ 95. Quer ver o catálogo?"],
  ["atacado", "Para revenda, temos tabela própria a partir de 10 unidades."],
  ["cafe", "Moemos o café na hora, no ponto que você preferir."],
  ["queijo", "Nossos queijos vêm da Serra da Canastra, com 20 a 60 dias de cura."],
  ["obrigado", "Obrigado pelo contato! Estamos à disposição."],
  ["obrigado", "Nós que agradecemos! Até a próxima."],
  ["tchau", "Tenha um ótimo dia!"],
];
