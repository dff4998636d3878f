/*
 * Builds the print templates of sales documents out of small layout blocks. A block holds
 * placeholders such as "{numero}" or "{valorTotal|moeda}", not values, so a change here alters the
 * layout while the figures come from the data of the print. Blocks for the wide page are combined
 * by `sheet`, and the 80 mm paper has its own single template, `roll`. Both pass their content
 * through `each`, which repeats it for each document. The list at the end gives the templates
 * their names and modules.
 */
import type { Block, TableColumn } from "../../../src/modules/reports/shared/layout.ts";
import { rollFoot, rollHead, sheetFoot, sheetHead } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

// A print has one entry in `data` for each document; each begins on a page of its own.

const categoria = "Vendas";
/**
 * Grey for text of less weight: the hint beside the QR code and the names under pictures.
 */
const muted = "#666666";

/**
 * The member that decides whether this line appears also supplies its wording, so the data chooses
 * the text and the template needs no variants.
 */
const voided: Block = { when: "semValor", text: "{semValor}", bold: true, size: 22, align: "center", space: 2 };
const copy: Block = { when: "copia", text: "{copia}", size: 8, align: "center" };
/**
 * Wraps the blocks of one document in the repeat over `data`. The page break comes first, so that
 * the two notices land on the new page and not at the end of the previous document. The break
 * depends on `outraPagina` in the entry itself, so the data decides which documents start a page.
 */
const each = (content: Block[]): Block[] => [
  { each: "data", content: [{ when: "outraPagina", pageBreak: true }, voided, copy, ...content] },
];

/**
 * Heading line with the document's kind, number and date. Only the validity column has a
 * condition, so a document without `validade` keeps the first two. The kind comes from
 * `documento`, which lets orders, quotes and service orders share this block.
 */
const number: Block = {
  columns: [
    { text: "{documento} Nº {numero}", bold: true, size: 13, width: 2 },
    { text: "{createdAt|data}", align: "right" },
    { when: "validade", text: "Válido até {validade|data}", align: "right" },
  ],
};

/**
 * Boxed customer data. The first row has no condition, so its labels stay even for a document
 * without a customer, while the address and the customer's purchase reference each depend on their
 * own member.
 */
const customer: Block = {
  box: true,
  space: 2,
  content: [
    {
      columns: [
        { label: "Cliente", text: "{pessoa.nome}", width: 3 },
        { label: "CPF/CNPJ", text: "{pessoa.cpfCnpj|cpfCnpj}", width: 2 },
        { label: "Telefone", text: "{pessoa.telefone|telefone}", width: 2 },
      ],
    },
    { when: "endereco", label: "Endereço", text: "{endereco}" },
    { when: "compraCliente", label: "Compra do cliente", text: "{compraCliente}" },
  ],
};

/**
 * Shared by the product and service tables, the picking list and the parts request, so a change of
 * width or format here reaches all of them.
 */
const quantity: TableColumn = { title: "Qtd.", value: "{quantidade|quantidade} {un}", width: 11, align: "right" };
/**
 * Makes a right-aligned column for an amount. `member` is the name of a field in the row, not a
 * value: money("Total", "valorTotal") gives the text "{valorTotal|moeda}" and the width 13.
 */
const money = (title: string, member: string, width = 13): TableColumn => ({
  title,
  value: `{${member}|moeda}`,
  width,
  align: "right",
});

/**
 * Product table with prices. Extra columns go between the product name and the quantity; the print
 * with measures passes one of width 20, which raises the sum of the widths from 104 to 124. The
 * unit price takes title, width and alignment from `money` but replaces the value, because it uses
 * the format "preco" and not "moeda". The replacement must follow the spread to win.
 */
const products = (columns: TableColumn[] = []): Block => ({
  when: "produtos",
  space: 3,
  table: {
    rows: "produtos",
    columns: [
      { title: "#", value: "{#}", width: 4 },
      { title: "Código", value: "{codigo}", width: 10 },
      { title: "Produto", value: "{nome}{detalhes}", width: 42 },
      ...columns,
      quantity,
      { ...money("Unitário", "valorUnitario"), value: "{valorUnitario|preco}" },
      money("Desconto", "descontoValor", 11),
      money("Total", "valorTotal"),
    ],
  },
});

/**
 * Same number columns as the product table, but the rows name their members differently: the total
 * is in `total`, not `valorTotal`. The columns before the quantity add up to 56 here (4 + 36 + 16)
 * and also in `products` without extras (4 + 10 + 42). Keep both sums equal so that the numbers of
 * the two tables stay under each other.
 */
const services: Block = {
  when: "servicos",
  space: 3,
  table: {
    rows: "servicos",
    columns: [
      { title: "#", value: "{#}", width: 4 },
      { title: "Serviço", value: "{servicoNome}{detalhes}", width: 36 },
      { title: "Técnico", value: "{tecnicoNome}", width: 16 },
      quantity,
      { ...money("Unitário", "valorUnitario"), value: "{valorUnitario|preco}" },
      money("Desconto", "descontoValor", 11),
      money("Total", "total"),
    ],
  },
};

/**
 * One line of the sums, pushed to the right by an empty first column. The member serves as
 * condition and as value: amount("Frete", "valorFrete") depends on `valorFrete` and prints
 * "{valorFrete|moeda}". The caption is template text too, so it may hold a placeholder, as the
 * surcharge line does with "{acrescimoNome}".
 */
const amount = (caption: string, member: string, bold = false): Block => ({
  when: member,
  columns: [
    { text: "", width: 3 },
    { text: caption, align: "right", width: 1.4, bold },
    { text: `{${member}|moeda}`, align: "right", bold },
  ],
});

/**
 * The lines read from the subtotal down to the total, with the note's taxes and the returned value
 * below it as information. The total sets `when` back to undefined after the spread, which removes
 * the condition that `amount` gives it; a document whose total is zero thus still shows the line.
 * Written before the spread, the undefined would be overwritten.
 */
const totals: Block = {
  space: 3,
  content: [
    amount("Subtotal", "valorSubtotal"),
    amount("Desconto", "descontoTotal"),
    amount("{acrescimoNome}", "acrescimoValor"),
    amount("Frete", "valorFrete"),
    amount("Proporcional aos dias", "proporcional"),
    { ...amount("Total", "valorTotal", true), when: undefined },
    amount("Impostos da nota", "valorNotas"),
    amount("Devolvido", "valorAbatido"),
  ],
};

/**
 * What was received, then what falls due. The outer condition on `recebimentos` covers everything
 * inside, so the due dates, the change, the cashback text and the open amount appear only together
 * with the receipts. The roll lists these as separate blocks, each with its own condition.
 */
const payments: Block = {
  when: "recebimentos",
  space: 3,
  content: [
    {
      table: {
        rows: "recebimentos",
        columns: [
          { title: "Pagamento", value: "{formaPagamentoNome}", width: 50 },
          { title: "Parcelas", value: "{numeroParcelas|numero:0}", width: 12, align: "right" },
          money("Valor", "valorPago"),
        ],
      },
    },
    {
      when: "vencimentos",
      space: 3,
      table: {
        rows: "vencimentos",
        columns: [
          { title: "A pagar", value: "{formaPagamentoNome}", width: 38 },
          { title: "Parcela", value: "{parcela}", width: 12 },
          { title: "Vencimento", value: "{vencimento|data}", width: 12 },
          money("Valor", "valor"),
        ],
      },
    },
    amount("Troco", "troco"),
    { when: "cashbackAplicadosCaption", text: "{cashbackAplicadosCaption}", align: "right" },
    amount("Falta pagar", "faltaPagar", true),
  ],
};

/**
 * Kept apart from `delivery` because the picking list needs the place but shows a deadline of its
 * own, from `previsaoEntrega`.
 */
const place: Block = {
  content: [
    { when: "entregarEm", space: 3, label: "Entregar em", text: "{entregarEm}" },
    { when: "retirarEm", space: 3, label: "Retirada na loja", text: "{retirarEm}" },
  ],
};

/**
 * Adds the promised date and the agreed term to the place. Date and hour are joined without a
 * space, so `entregaHora` must bring its own separator. The same holds for `detalhes` behind the
 * names in the tables.
 */
const delivery: Block = {
  content: [
    place,
    {
      when: "entregaPrometida",
      space: 3,
      label: "Previsão de entrega",
      text: "{entregaPrometida|data}{entregaHora}",
    },
    { when: "prazoCombinado", space: 3, label: "Prazo combinado", text: "{prazoCombinado}" },
  ],
};

/**
 * Remarks of this one document. Internal sheets such as the picking list and the laboratory order
 * carry them too, but leave out `companyNotes`.
 */
const notes: Block = { when: "obs", space: 3, label: "Observações", text: "{obs}" };
/** Notes for all customers, such as how long goods can be exchanged. */
const companyNotes: Block = { when: "infoAdicional", space: 3, text: "{infoAdicional}" };
/**
 * QR code with a hint beside it, for prints that a customer keeps. The picking list and the parts
 * request do without it. The whole row depends on `linkDocumento`, so the hint never stands there
 * without a code.
 */
const link: Block = {
  when: "linkDocumento",
  space: 4,
  columns: [
    { qrcode: "{linkDocumento}", width: 24 },
    { width: 4, text: "Aponte a câmera do celular para acompanhar este documento.", size: 8, color: muted },
  ],
};

/**
 * Line to sign on, kept in the middle by an empty column at each side; the large space above
 * leaves room for the handwriting. The caption may be a placeholder: the receipt note passes
 * "{org.name}" for the second signature.
 */
const signature = (caption: string): Block => ({
  space: 16,
  columns: [
    { text: "" },
    { width: 2, content: [{ line: true }, { text: caption, align: "center", size: 8 }] },
    { text: "" },
  ],
});

/** The rented car with its condition at the handover. */
const rental: Block = {
  when: "rentCar",
  box: true,
  space: 2,
  content: [
    {
      columns: [
        {
          when: "rentCar.vehicleModel",
          label: "Carro",
          text: "{rentCar.vehicleMake} {rentCar.vehicleModel}",
          width: 3,
        },
        { when: "rentCar.vehicleLicensePlate", label: "Placa", text: "{rentCar.vehicleLicensePlate}", width: 2 },
        { when: "rentCar.vehicleOdometer", label: "Km na saída", text: "{rentCar.vehicleOdometer|numero:0}", width: 2 },
        { when: "rentCar.vehicleFuelLevel", label: "Tanque", text: "{rentCar.vehicleFuelLevel}" },
      ],
    },
    {
      when: "rentCar.startDate",
      columns: [
        { label: "Retirada", text: "{rentCar.startDate|dataHora} {rentCar.pickupLocation}", width: 3 },
        { label: "Devolução", text: "{rentCar.endDate|dataHora} {rentCar.returnLocation}", width: 3 },
        { when: "rentCar.customerLicenseNum", label: "CNH", text: "{rentCar.customerLicenseNum}", width: 2 },
      ],
    },
    {
      when: "rentCar.returnedAt",
      columns: [
        { label: "Devolvido em", text: "{rentCar.returnedAt|dataHora}", width: 3 },
        { label: "Km na volta", text: "{rentCar.finalOdometer|numero:0}", width: 3 },
        { label: "Tanque", text: "{rentCar.finalFuelLevel}", width: 2 },
      ],
    },
    { when: "rentCar.returnNotes", text: "{rentCar.returnNotes}" },
  ],
};

/**
 * The object left for service. `objeto` only switches the block and is not printed itself, so the
 * data must set it whenever one of the inner members should show. Through this switch the general
 * A4 document can include the block for plain sales as well.
 */
const device: Block = {
  when: "objeto",
  box: true,
  space: 2,
  content: [
    {
      columns: [
        { when: "equipamento", label: "Equipamento", text: "{equipamento}", width: 3 },
        { when: "os.numeroSerie", label: "Nº de série / placa", text: "{os.numeroSerie}", width: 2 },
        { when: "os.km", label: "Km", text: "{os.km}" },
      ],
    },
    { when: "os.acessorios", label: "Acessórios", text: "{os.acessorios}" },
    { when: "os.defeitoReclamado", label: "Defeito reclamado", text: "{os.defeitoReclamado}" },
  ],
};

/**
 * Repeats its two lines for each picture, so "{url}" and "{nome}" are read from the picture and
 * not from the document.
 */
const pictures: Block = {
  when: "fotos",
  space: 3,
  each: "fotos",
  content: [
    { image: "{url}", width: 80, height: 60 },
    { text: "{nome}", size: 8, color: muted },
  ],
};

/**
 * Makes a full-page template from the blocks of a single document. Callers list only those blocks:
 * the repeat, the page break and the notices come from `each`, the head and foot from the shared
 * parts. The templates below all use the default A4.
 */
const sheet = (content: Block[], size: "A4" | "A5" = "A4"): ReportDefinition["template"] => ({
  page: { size },
  header: sheetHead,
  footer: sheetFoot,
  content: each(content),
});

/**
 * Counterpart of `amount` for narrow paper: no empty column at the left, and caption and value
 * share the width equally.
 */
const rollAmount = (caption: string, member: string, bold = false): Block => ({
  when: member,
  columns: [
    { text: caption, bold, width: 2 },
    { text: `{${member}|moeda}`, align: "right", bold, width: 2 },
  ],
});

/**
 * Stands inside the repeats over products and services, so `descontoValor` is the discount of that
 * line. The discount of the document is printed from `descontoTotal`.
 */
const rollDiscount: Block = { when: "descontoValor", text: "com desconto de {descontoValor|moeda}", size: 8 };

/**
 * Receipt for 80 mm paper, fed with the same members as the sheets. Tables give way to repeats: a
 * product takes one line for its name and one for quantity, price and total. The dashed line above
 * the receipts has the condition `recebimentos`, so without them no second rule follows the sums.
 * Two entries of the list below share this one object, so a change shows in both.
 */
const roll: ReportDefinition["template"] = {
  page: { size: "80mm" },
  header: rollHead,
  footer: rollFoot,
  content: each([
    { when: "mesa", text: "{mesa}", bold: true, align: "center", size: 12 },
    { text: "{documento} Nº {numero}", bold: true, align: "center", size: 10 },
    { text: "{createdAt|dataHora}", align: "center" },
    { when: "pessoa.nome", text: "Cliente: {pessoa.nome}", space: 1 },
    { when: "vendedor.nome", text: "Vendedor: {vendedor.nome}" },
    {
      when: "rentCar.vehicleModel",
      text: "{rentCar.vehicleMake} {rentCar.vehicleModel} {rentCar.vehicleLicensePlate}",
      space: 1,
    },
    { when: "rentCar.startDate", text: "Retirada: {rentCar.startDate|dataHora}" },
    { when: "rentCar.endDate", text: "Devolução: {rentCar.endDate|dataHora}" },
    { line: "dashed" },
    {
      each: "produtos",
      content: [
        { text: "{nome}{detalhes}" },
        {
          columns: [
            { text: "{quantidade|quantidade} {un} x {valorUnitario|preco}", width: 3 },
            { text: "{valorTotal|moeda}", align: "right", width: 2 },
          ],
        },
        rollDiscount,
      ],
    },
    {
      each: "servicos",
      content: [
        { text: "{servicoNome}{detalhes}" },
        {
          columns: [
            { text: "{quantidade|quantidade} x {valorUnitario|preco}", width: 3 },
            { text: "{total|moeda}", align: "right", width: 2 },
          ],
        },
        rollDiscount,
      ],
    },
    { line: "dashed" },
    rollAmount("Subtotal", "valorSubtotal"),
    rollAmount("Desconto", "descontoTotal"),
    rollAmount("{acrescimoNome}", "acrescimoValor"),
    rollAmount("Frete", "valorFrete"),
    rollAmount("Proporcional aos dias", "proporcional"),
    rollAmount("TOTAL", "valorTotal", true),
    rollAmount("Impostos da nota", "valorNotas"),
    rollAmount("Devolvido", "valorAbatido"),
    { when: "recebimentos", line: "dashed" },
    {
      each: "recebimentos",
      content: [
        {
          columns: [
            { text: "{formaPagamentoNome}", width: 2 },
            { text: "{valorPago|moeda}", align: "right", width: 2 },
          ],
        },
      ],
    },
    rollAmount("FALTA PAGAR", "faltaPagar", true),
    { when: "entregarEm", text: "Entregar em: {entregarEm}", space: 1 },
    { when: "retirarEm", text: "Retirada na loja: {retirarEm}", space: 1 },
    { when: "entregaPrometida", text: "Previsão de entrega: {entregaPrometida|data}{entregaHora}", space: 1 },
    { when: "prazoCombinado", text: "Prazo combinado: {prazoCombinado}", space: 1 },
    {
      each: "vencimentos",
      content: [
        {
          columns: [
            { text: "{parcela} em {vencimento|data}", width: 2 },
            { text: "{valor|moeda}", align: "right", width: 2 },
          ],
        },
      ],
    },
    rollAmount("Troco", "troco"),
    { when: "cashbackAplicadosCaption", text: "{cashbackAplicadosCaption}", space: 1 },
    { when: "obs", text: "{obs}", space: 2 },
    { when: "infoAdicional", text: "{infoAdicional}", space: 2 },
    { when: "linkDocumento", qrcode: "{linkDocumento}", width: 28, align: "center", space: 2 },
    { text: "Documento sem valor fiscal", align: "center", size: 7.5, space: 2 },
  ]),
};

/**
 * Several reports may share a `modulo`: "pedido_impressao" has three. Each `modulo` has exactly
 * one entry with `padrao`, so a further print for an existing one goes in without it. Prints
 * without prices spell out their own table, because `products` brings the price columns along.
 * Columns with an empty value, such as "Separado", are left blank to be filled in by hand. Tables
 * with `empty` name the text to show when they have no rows, where others are hidden by a
 * condition.
 */
const reports: ReportDefinition[] = [
  {
    modulo: "pedido_impressao",
    nome: "PedidoA4",
    descricao: "Documento em A4",
    categoria,
    padrao: true,
    template: sheet([
      number,
      customer,
      rental,
      device,
      products(),
      services,
      totals,
      payments,
      delivery,
      notes,
      companyNotes,
      link,
    ]),
  },
  {
    modulo: "pedido_impressao",
    nome: "PedidoBobina",
    descricao: "Documento em bobina de 80 mm",
    categoria,
    template: roll,
  },
  {
    modulo: "pedido_impressao_bobina",
    nome: "PedidoCupom",
    descricao: "Cupom da venda",
    categoria,
    padrao: true,
    template: roll,
  },
  {
    modulo: "pedido_impressao",
    nome: "PedidoSeparacao",
    descricao: "Lista de separação, sem preços",
    categoria,
    template: sheet([
      { text: "Lista de separação", bold: true, align: "center" },
      number,
      customer,
      place,
      { when: "previsaoEntrega", text: "Entregar até {previsaoEntrega|dataHora}", space: 2 },
      {
        space: 3,
        table: {
          rows: "produtos",
          columns: [
            { title: "Código", value: "{codigo}", width: 14 },
            { title: "Produto", value: "{nome}{detalhes}", width: 60 },
            quantity,
            { title: "Separado", value: "", width: 14 },
          ],
        },
      },
      notes,
    ]),
  },
  {
    modulo: "pedido_impressao_medidas",
    nome: "PedidoMedidas",
    descricao: "Documento com medidas e composição",
    categoria,
    padrao: true,
    template: sheet([
      number,
      customer,
      device,
      products([{ title: "Medidas", value: "{medidas}", width: 20 }]),
      services,
      totals,
      payments,
      delivery,
      notes,
      companyNotes,
      link,
    ]),
  },
  {
    modulo: "os_recebimento",
    nome: "OsRecebimento",
    descricao: "Nota de recebimento",
    categoria,
    padrao: true,
    template: sheet([
      number,
      customer,
      device,
      notes,
      {
        text: "Recebemos o equipamento acima para análise. Ele é entregue a quem apresentar esta nota.",
        size: 9,
        space: 4,
      },
      link,
      signature("Assinatura do cliente"),
      signature("{org.name}"),
    ]),
  },
  {
    modulo: "os_orcamento",
    nome: "OsOrcamento",
    descricao: "Orçamento da ordem de serviço",
    categoria,
    padrao: true,
    template: sheet([
      number,
      customer,
      device,
      { when: "os.parecerTecnico", label: "Parecer técnico", text: "{os.parecerTecnico}", space: 2 },
      products(),
      services,
      totals,
      pictures,
      notes,
      link,
      signature("Aprovação do cliente"),
    ]),
  },
  {
    modulo: "os_requisicao_pecas",
    nome: "OsRequisicaoPecas",
    descricao: "Requisição de peças",
    categoria,
    padrao: true,
    template: sheet([
      number,
      device,
      {
        space: 3,
        table: {
          rows: "pecas",
          empty: "Nenhuma peça neste documento.",
          columns: [
            { title: "Código", value: "{codigo}", width: 14 },
            { title: "Peça", value: "{nome}{detalhes}", width: 60 },
            quantity,
            { title: "Entregue", value: "", width: 14 },
          ],
        },
      },
      signature("Recebido por"),
    ]),
  },
  {
    modulo: "pedido_termo_garantia",
    nome: "PedidoTermoGarantia",
    descricao: "Termo de garantia",
    categoria,
    padrao: true,
    template: sheet([
      number,
      customer,
      device,
      {
        text: "{org.name} garante os itens abaixo, contra defeitos de material e de execução, pelo prazo ao lado de cada um, contado da entrega.",
        space: 3,
      },
      {
        space: 3,
        table: {
          rows: "garantias",
          empty: "Sem prazo próprio: vale a garantia legal de 90 dias do Código de Defesa do Consumidor.",
          columns: [
            { title: "Item", value: "{nome}", width: 56 },
            { title: "Garantia", value: "{dias|numero:0} dias", width: 16, align: "right" },
            { title: "Até", value: "{ate|data}", width: 16, align: "right" },
          ],
        },
      },
      {
        when: "oculos",
        space: 3,
        table: {
          rows: "oculos",
          columns: [
            { title: "Óculos", value: "{titulo}", width: 20 },
            { title: "Lente", value: "{lente}", width: 36 },
            { title: "Armação", value: "{armacao}", width: 36 },
          ],
        },
      },
      { when: "adaptacao", label: "Prazo de adaptação às lentes", text: "{adaptacao}", space: 2 },
      {
        text: "A garantia não cobre mau uso, queda, contato com líquidos nem conserto por terceiros. Apresente este termo ao pedir atendimento.",
        size: 9,
        space: 4,
      },
      signature("Assinatura do cliente"),
    ]),
  },
  {
    modulo: "pedido_otica_os",
    nome: "OticaOsLaboratorio",
    descricao: "OS de laboratório",
    categoria,
    padrao: true,
    template: sheet([
      number,
      {
        columns: [
          { label: "Cliente", text: "{pessoa.nome}", width: 3 },
          { when: "tipoReceita", label: "Receita", text: "{tipoReceita}", width: 2 },
          { when: "previsaoEntrega", label: "Entrega", text: "{previsaoEntrega|data}", width: 2 },
        ],
      },
      {
        space: 3,
        table: {
          rows: "olhos",
          empty: "Nenhuma receita neste documento.",
          columns: [
            { title: "Olho", value: "{olho}", width: 12 },
            ...[
              "Esférico:esferico",
              "Cilindro:cilindro",
              "Eixo:eixo",
              "Adição:adicao",
              "DNP:dnp",
              "DNP perto:dnpPerto",
              "Prisma:prisma",
            ].map((pair) => {
              // Splits title from member at the colon: "DNP perto:dnpPerto" becomes the title "DNP
              // perto" and the member "dnpPerto". A title may hold spaces but no colon, since only
              // the first two parts are used.
              const [title, member] = pair.split(":");
              // The value becomes "{dnpPerto}" with no format, so these figures must arrive ready
              // to print. `as const` keeps the type of `align` at the literal "right"; without it
              // the mapped objects would have a plain string there.
              return { title, value: `{${member}}`, align: "right" as const };
            }),
          ],
        },
      },
      {
        each: "pares",
        content: [
          {
            box: true,
            space: 3,
            content: [
              { text: "{titulo}", bold: true },
              {
                columns: [
                  { label: "Lente", text: "{lente}", width: 3 },
                  { when: "armacao", label: "Armação", text: "{armacao}", width: 3 },
                ],
              },
              { when: "alturas", label: "Altura de montagem (mm)", text: "{alturas}" },
              { when: "medidas", label: "Medidas (mm e graus)", text: "{medidas}" },
              {
                columns: [
                  { when: "laboratorio", label: "Laboratório", text: "{laboratorio}", width: 3 },
                  { when: "numeroOs", label: "OS do laboratório", text: "{numeroOs}", width: 2 },
                  { when: "previsao", label: "Previsão", text: "{previsao|data}", width: 2 },
                ],
              },
            ],
          },
        ],
      },
      {
        when: "lentes",
        space: 3,
        table: {
          rows: "lentes",
          columns: [
            { title: "Olho", value: "{olho}", width: 12 },
            { title: "Curva base", value: "{curvaBase}", width: 14 },
            { title: "Diâmetro", value: "{diametro}", width: 14 },
            { title: "Marca e modelo", value: "{marcaModelo}", width: 50 },
          ],
        },
      },
      { when: "descarte", label: "Descarte", text: "{descarte}", space: 2 },
      notes,
      { when: "optico", label: "Óptico responsável", text: "{optico}", space: 3 },
    ]),
  },
  {
    modulo: "authorized_sales",
    nome: "Autorizacao",
    descricao: "Autorização de convênio",
    categoria,
    padrao: true,
    template: sheet([
      number,
      {
        box: true,
        space: 2,
        content: [
          {
            columns: [
              { label: "Convênio", text: "{partnership.partnershipName}", width: 3 },
              { label: "Titular", text: "{partnership.titularName}", width: 3 },
            ],
          },
          {
            columns: [
              { when: "partnership.dependentName", label: "Dependente", text: "{partnership.dependentName}", width: 3 },
              {
                when: "partnership.professionalName",
                label: "Profissional",
                text: "{partnership.professionalName}",
                width: 3,
              },
              {
                when: "partnership.requestingProfessionalName",
                label: "Solicitante",
                text: "{partnership.requestingProfessionalName}",
                width: 3,
              },
            ],
          },
        ],
      },
      services,
      totals,
      payments,
      notes,
      link,
      signature("Assinatura do titular ou dependente"),
    ]),
  },
];
export default reports;
