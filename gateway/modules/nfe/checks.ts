/** Checks whether a note is complete, with messages for the user, before a number is used. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson, NfeLocalJson } from "#schema/nfe/nfe_pb.js";
import { registrationFault } from "../../../src/core/brazil/stateRegistration.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { isValidCnpj, isValidCpf, onlyCpfCnpj, onlyNumber, plateOf } from "../../../src/core/format/text.ts";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { fromCents, sum, toCents, type Decimal } from "../../../src/core/money/money.ts";
import { taxpayerKind } from "../../../src/modules/nfe/shared/codes.ts";
import { noteKind } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { givesChange } from "../../../src/modules/titles/shared/paymentTypes.ts";
import { fiscalText } from "./shared/fiscalText.ts";
import { ownRegistrationFault, type Issuer } from "./shared/issuer.ts";
import { missingOf } from "./shared/anyDocument.ts";
import { ordersOf } from "./shared/noteSales.ts";

const isWrongBetweenStates = ({ impostos }: NfeProdutoJson): boolean =>
  Boolean(impostos?.icms?.interestadualBaseValor) &&
  ![4, 7, 12].includes(Number(impostos!.icms!.interestadualAliquota));

/** Taxes on top of the price are unusual for consumer notes: most often the product has the wrong tax profile, so name it. */
function reasonOf({ valorIcmsSt, produtos = [] }: NfeJson): string {
  const added = produtos.reduce(
    (cents, { impostos }) => cents + toCents(impostos?.icms?.stFcpValor),
    toCents(valorIcmsSt),
  );
  return added
    ? `, que soma ${formataDinheiro(fromCents(added))} de ICMS-ST à venda. Confira a tributação dos itens na nota, ou receba a diferença`
    : "";
}

const has = (text = "", length = 2) => (fiscalText(text)?.length ?? 0) >= length;

/** What the document lacks of a place that is not the recipient's address. */
function placeFaults(name: string, place: NfeLocalJson = {}): (string | false)[] {
  const { cpfCnpj, cep, endereco, cidade, cidadeCodigo, uf } = place;
  if (!endereco) return [];
  const gaps = missingOf({
    endereço: has(endereco),
    [cidade ? `cidade válida (${cidade})` : "cidade"]: cidade && cidadeCodigo,
    UF: uf,
    CEP: !cep || onlyNumber(cep).length === 8,
  });
  return [
    ![11, 14].includes(onlyCpfCnpj(cpfCnpj).length) && `O local de ${name} precisa do CPF ou CNPJ de quem está lá.`,
    Boolean(gaps) && `O endereço de ${name} (${endereco}) está incompleto. Falta: ${gaps}.`,
  ];
}

/** Values that cannot be written into the document. */
function unreadable({
  pessoa = {},
  localEntrega,
  localRetirada,
  produtos = [],
  tipo,
  ...note
}: NfeJson): (string | false)[] {
  const { endCep = "", endEndereco = "", endBairro = "", endCidade = "" } = pessoa;
  const { isConsumerNote } = noteKind(tipo);
  const ie = onlyCpfCnpj(pessoa.ie);
  // Rural producers of São Paulo have a letter before theirs, which documents leave out.
  const isLegible = /^(P?\d{2,14}|ISENT[OA])$/.test(ie);
  const person = "do destinatário";
  return [
    // Consumers' notes leave out an address that lacks something.
    ...(isConsumerNote
      ? []
      : [
          Boolean(endCep) && onlyNumber(endCep).length !== 8 && `O CEP ${person} (${endCep}) não tem 8 dígitos.`,
          Boolean(endEndereco) && !has(endEndereco) && `O endereço ${person} (${endEndereco}) é curto demais.`,
          Boolean(endBairro) && !has(endBairro) && `O bairro ${person} (${endBairro}) é curto demais.`,
          Boolean(endCidade) && !has(endCidade) && `A cidade ${person} (${endCidade}) é curta demais.`,
        ]),
    !pessoa.isentoIe &&
      Boolean(ie) &&
      !isLegible &&
      `A inscrição estadual ${person} (${pessoa.ie}) deve ter só números.`,
    // Check the state registration only of taxpayers: for others it is not part of the document.
    !isConsumerNote && taxpayerKind(pessoa) === "1" && isLegible && registrationFault(person, pessoa.endUf, pessoa.ie),
    registrationFault("da transportadora", note.transpUf, note.transpIe),
    Boolean(note.transpNome) &&
      !has(note.transpNome) &&
      `O nome da transportadora (${note.transpNome}) é curto demais.`,
    Boolean(plateOf(note.transpVeicPlaca)) &&
      !/^([A-Z]{2,3}\d{4}|[A-Z]{3,4}\d{3}|[A-Z\d]{7})$/.test(plateOf(note.transpVeicPlaca)) &&
      `A placa do veículo (${note.transpVeicPlaca}) não está completa.`,
    ...placeFaults("entrega", localEntrega),
    ...placeFaults("retirada", localRetirada),
    ...produtos.flatMap((item, index) => {
      const name = `Item ${index + 1} (${item.produtoNomeNfe || item.produtoNome || "sem nome"})`;
      return [
        Boolean(onlyNumber(item.codigoCest)) &&
          onlyNumber(item.codigoCest).length !== 7 &&
          `${name}: o CEST (${item.codigoCest}) não tem 7 dígitos.`,
        Boolean(item.cprodAnvisa) &&
          !/^(\d{13}|ISENTO)$/.test(onlyCpfCnpj(item.cprodAnvisa)) &&
          `${name}: o registro na ANVISA (${item.cprodAnvisa}) não tem 13 dígitos.`,
        ...(item.rastro ?? []).map(
          ({ lote, fabricacao, validade }) =>
            !(lote && fabricacao && validade) && `${name}: falta o número, a fabricação ou o vencimento de um lote.`,
        ),
      ];
    }),
  ];
}

/** The authority takes goods that leave up to 30 days after their note, and none that left on a day before it. */
const MOST_DAYS_APART = 30;
function exitFault({ tipo, tipoOperacao, dataHoraSaida, dataHoraEmissao }: NfeJson): string | false {
  if (!dataHoraSaida || noteKind(tipo).isConsumerNote) return false;
  const [issued, leaving] = [dayOf(dataHoraEmissao ?? new Date()), dayOf(dataHoraSaida)];
  const isEarly = leaving < (tipoOperacao === "e" ? addDays(issued, -MOST_DAYS_APART) : issued);
  if (!isEarly && leaving <= addDays(issued, MOST_DAYS_APART)) return false;
  const what = isEarly ? "vem antes da emissão" : `fica a mais de ${MOST_DAYS_APART} dias da emissão`;
  return `A saída da mercadoria (${dayText(leaving)}) ${what}. Corrija a data, ou deixe-a em branco.`;
}

/** Refuses a discount above the price, which would result in a note of 0. */
function discountFaults({ descontoValor, subtotal, produtos = [], estoquePeloPedido }: NfeJson): string[] {
  if (estoquePeloPedido) return [];
  const told = (name: string, discount: Decimal, price: Decimal) =>
    toCents(discount) > toCents(price)
      ? [`${name}: o desconto (${formataDinheiro(discount)}) é maior que o valor (${formataDinheiro(price)}).`]
      : [];
  return [
    ...told("Nota", descontoValor, subtotal),
    ...produtos.flatMap((item, index) =>
      told(
        `Item ${index + 1} (${item.produtoNomeNfe || item.produtoNome || "sem nome"})`,
        item.descontoValor,
        item.total,
      ),
    ),
  ];
}

/** Refuses a typed note that asks for more than it costs, such as after an item was removed. The payments of sales follow their sale. */
function overpaid(note: NfeJson): string[] {
  const { total, pagamentos = [], duplicatas = [] } = note;
  if (ordersOf(note).length) return [];
  const charged = pagamentos.filter(({ tipoPagamento }) => !givesChange(tipoPagamento));
  const told = (name: string, rows: readonly { valor?: Decimal }[], way: string) => {
    const value = sum(rows.map(({ valor }) => valor));
    return toCents(value) > toCents(total)
      ? [`${name} somam ${formataDinheiro(value)}, mais que o total da nota, ${formataDinheiro(total)}. ${way}`]
      : [];
  };
  return [
    ...told("Os pagamentos", charged, "Corrija-os: só dinheiro tem troco."),
    ...told("As duplicatas", duplicatas, "Corrija-as."),
  ];
}

export function faultsOf(note: NfeJson, issuer: Issuer, hasCertificate: boolean): string[] {
  const { pessoa = {}, produtos = [], tipo } = note;
  const ownGaps = missingOf({ CEP: issuer.cep, endereço: issuer.endereco, cidade: issuer.cidadeCodigo, UF: issuer.uf });
  const faults: (string | false)[] = [
    !hasCertificate && "A empresa ainda não tem um certificado digital A1. Instale-o nas configurações fiscais.",
    ownRegistrationFault(issuer),
    Boolean(ownGaps) && `O endereço da empresa está incompleto. Falta: ${ownGaps}.`,
    !produtos.length && "A nota não tem itens.",
  ];
  if (noteKind(tipo).isConsumerNote) {
    faults.push(
      !issuer.csc && "O código de segurança (CSC) da NFC-e não está nas configurações fiscais.",
      toCents(note.totalPago) < toCents(note.total) && `Os pagamentos não cobrem o total da nota${reasonOf(note)}.`,
    );
  } else {
    const document = onlyCpfCnpj(pessoa.cpfCnpj);
    const gaps = missingOf({
      CEP: pessoa.endCep,
      endereço: pessoa.endEndereco,
      bairro: pessoa.endBairro,
      cidade: pessoa.endCidadeCod,
      UF: pessoa.endUf,
    });
    faults.push(
      !pessoa.nome && "Escolha o destinatário.",
      !(isValidCnpj(document) || isValidCpf(document)) && "O CPF ou CNPJ do destinatário não é válido.",
      (note.duplicatas ?? []).some(({ valor, vencimento }) => toCents(valor) <= 0 || !vencimento) &&
        "Há duplicata sem valor ou sem vencimento. Complete-a, ou retire-a da nota.",
      Boolean(gaps) &&
        `O endereço do destinatário está incompleto. Falta: ${gaps}. Complete o cadastro dele e emita de novo.`,
    );
  }
  produtos.forEach((item, index) => {
    const name = `Item ${index + 1} (${item.produtoNomeNfe || item.produtoNome || "sem nome"})`;
    faults.push(
      // Without taxation, report only that: other errors would follow from it.
      Boolean(item.tributacaoId || item.impostos?.manual) &&
        !/^\d{4}$/.test(item.cfop ?? "") &&
        `${name}: falta o CFOP.`,
      !/^\d{8}$/.test(item.ncm ?? "") && `${name}: falta o NCM.`,
      !(Number(item.quantidade) > 0) && `${name}: falta a quantidade.`,
      isWrongBetweenStates(item) && `${name}: a alíquota de ICMS para outro estado é 4, 7 ou 12%.`,
    );
  });
  faults.push(exitFault(note), ...discountFaults(note), ...overpaid(note), ...unreadable(note));
  return faults.filter((fault) => fault !== false);
}
