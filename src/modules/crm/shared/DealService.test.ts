/*
 * Follows a lost deal through mapRecord, cloneRecord and prepareRecord. Outcome, loss reason and
 * number must start afresh, while stage and amount are kept.
 */
import { expect, it } from "vitest";
import { DealService } from "./DealService";

it("begins the copy of a lost deal as an open one", () => {
  const service = new DealService();
  const dealData = {
    outcome: "DEAL_OUTCOME_LOST",
    lossReasonId: "preco",
    stageId: "proposta",
    amount: 500,
    sequence: 7,
  };
  // mapRecord puts the deal data at the top and inside, so the clone has two places to reset.
  service.setRecord(service.mapRecord({ id: "1", title: "Festa", status: "STATUS_CLOSED", dealData }));
  service.cloneRecord();
  expect(service.prepareRecord(service.record)).toMatchObject({
    title: "Festa",
    status: "STATUS_OPEN",
    dealData: { outcome: "DEAL_OUTCOME_OPEN", lossReasonId: "", stageId: "proposta", amount: 500, sequence: 0 },
  });
});
