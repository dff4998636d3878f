/** Report for billing plans: the data that the company has of a customer. */
import { escapeXml } from "../../../src/modules/reports/shared/escape.ts";
import { findFormat } from "../../../src/modules/reports/shared/values.ts";
import { periodText } from "../../../src/modules/reports/shared/schedule.ts";
import { greeting } from "../../core/outbox.ts";
import { definePlanReport } from "../reports/shared/planReports.ts";
import { reportOrg } from "../reports/shared/sources.ts";

/**
 * The `!` relies on a format registered under the key "moeda"; without one the call throws.
 */
const money = (value: unknown) => findFormat("moeda")!.write(value);

definePlanReport({
  chave: "cliente_cadastro",
  nome: "Cadastro e crédito do cliente",
  descricao: "Endereço, contatos, limite e saldo: o cliente confere se está tudo certo.",
  evento: "pessoas.contato",
  permission: "cadastros.pessoa.consulta",
  // The defaults let a record without name, addresses, contacts or credit data still give a
  // report. Only the first address and the first contact are shown. An address joins just the
  // parts it has: "Rua A", 10, no neighborhood, "Santos" and "SP" become "Rua A, 10 - Santos -
  // SP".
  build(context, { name = "", address = [], contacts = [], cliente = {} }, period) {
    const org = reportOrg(context);
    const [place, contact] = [address[0], contacts[0]];
    const rows: [string, string | undefined][] = [
      [
        "Endereço",
        place &&
          [[place.address, place.number].filter(Boolean).join(", "), place.neighborhood, place.city, place.state]
            .filter(Boolean)
            .join(" - "),
      ],
      ["Telefone", contact?.phone && findFormat("telefone")!.write(contact.phone)],
      ["E-mail", contact?.email],
      ["Limite de crédito", cliente.limiteCredito ? money(cliente.limiteCredito) : undefined],
      ["Saldo devedor", cliente.saldoDevedor ? money(cliente.saldoDevedor) : undefined],
    ];
    // A row without a value disappears instead of showing an empty cell, so a numeric limit or
    // balance of 0 isn't mentioned. Captions are constants from above and go in as they are, while
    // values come from the record and are escaped.
    const lines = rows
      .filter(([, value]) => value)
      .map(([caption, value]) => `<tr><td>${caption}</td><td><b>${escapeXml(value!)}</b></td></tr>`);
    return {
      assunto: `Seus dados em ${org.name}`,
      conteudo: `<p>${greeting(name)}!</p><p>Estes são os seus dados no nosso cadastro ao fim do período ${periodText(period)}. Se algo mudou, responda a esta mensagem.</p><table cellpadding="4">${lines.join("")}</table><p>${escapeXml(org.name ?? "")}</p>`,
    };
  },
});
