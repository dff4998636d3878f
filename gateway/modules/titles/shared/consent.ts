/**
 * A customer's credit is hers: anybody who sells can sell in her name. So it pays with a proof that she wants it, such as the
 * code on her letter; else she is asked by a mail, or somebody who looks after these credits agrees.
 */
import { PersonSchema } from "#schema/person/person_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { fromCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { defineApproval, demandApproval } from "../../approvals/shared/approvals.ts";

const credits = {
  letter: { type: "financeiro.carta_credito.altera", name: "da sua carta de crédito" },
  cashback: { type: "financeiro.cashback.altera", name: "do seu cashback" },
} as const;

interface CreditUse {
  credit: keyof typeof credits;
  personId: string;
  amount: Cents;
  /** What is paid, a sale or a title: an agreement holds for it alone. */
  documentId: string;
  reason: string;
}

export function demandConsent(context: Context, { credit, personId, amount, documentId, reason }: CreditUse): void {
  // Customers who pay in the store or the portal have signed in.
  if (!context.caller.user) return;
  const scope = { valor: fromCents(amount), parte: documentId };
  demandApproval(context, { type: credits[credit].type, recordId: personId, reason, scope, isSpent: true });
}

for (const { type, name } of Object.values(credits))
  defineApproval({
    type,
    record: PersonSchema,
    measured: true,
    describe: (id, context) => ({ recordLabel: context.records(PersonSchema).find(id)?.name ?? "" }),
    owner: ({ recordId = "", scope }) => ({
      personId: recordId,
      question: `Um pagamento vai usar ${formataDinheiro(Number(scope?.valor))} ${name}.`,
    }),
  });
