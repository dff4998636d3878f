/**
 * Payment links and news of a sale go to the address that stands in it. Who has another one in the register hears when somebody
 * writes a new one into his sale: a link with his exact debt would else be read, and answered, by whoever typed it.
 */
import { PersonSchema } from "#schema/person/person_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { sendMail } from "../../core/outbox.ts";
import { hasAddress } from "../people/shared/contacts.ts";
import { tellCustomer } from "../people/shared/customerNews.ts";
import { joinSales } from "./shared/joining.ts";

const members = [
  ["email", "email", "outro e-mail"],
  ["telefone", "phone", "outro telefone"],
] as const;

joinSales("typedAddresses", {
  stored: (context, order, before) => {
    const { pessoa = {} } = order;
    if (!context.caller.user || !before) return;
    const person = pessoa.id ? context.records(PersonSchema).find(pessoa.id) : undefined;
    // Not what was typed, which could be any sentence.
    const typed = members.filter(([name, member]) => {
      const address = pessoa[name]?.trim();
      const isNew = address && (before.pessoa?.id !== pessoa.id || address !== before.pessoa?.[name]?.trim());
      return isNew && !(person && hasAddress(person, member, address));
    });
    if (!typed.length) return;
    const newsOf = (company: string) => ({
      subject: `Outro contato para o seu pedido em ${company}`,
      text: `As mensagens sobre ${documentType(order.tipo).artigo} ${documentLabel(order)} agora vão para ${typed.map(([, , words]) => words).join(" e ")}.`,
    });
    if ((person && tellCustomer(context, pessoa.id, newsOf)) || !before.pagamentos?.some(isEffective)) return;
    // Whoever has paid, and can't be reached by the register, hears of it where he was reached until now.
    const news = newsOf(companyName(context.orgs.find(context.orgId)));
    for (const [name, member] of typed) {
      const to = before.pessoa?.[name]?.trim();
      if (to)
        context.afterwards(() => sendMail(context, { ...news, to, ...(member === "phone" && { channel: "SMS" }) }));
    }
  },
});
