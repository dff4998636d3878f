/** Baskets that were made here lie in batches. What others bring has none. */
import type { BatchJson } from "#schema/batch/batch_pb.js";
import { batchOf, works, type Work } from "./production.ts";
import { step, type Choice } from "./story.ts";
import type { Town } from "./town.ts";

const DAY = 86_400_000;
const made = (choice: Choice, town: Town) => choice.one(works(town).filter(({ good }) => good));
const textOf = (town: Town, work: Work) => `the baskets of work ${works(town).indexOf(work) + 1}`;

/**
 * The mask is made from the keys of the change itself, so a call names just the fields that it
 * brings. It goes to each batch that is found for the work.
 */
const save = async (town: Town, work: Work, change: BatchJson) => {
  for (const { id } of await batchOf(town, work))
    await town.call("Ana", "PUT", "/batch-control", {
      ...{ id, batch: change, updateMask: { paths: Object.keys(change) } },
    });
};

/** Where somebody remembers it: in the order while it is open, or on the page of the batch. */
export const typeExpiry = step<{ work: Work; expires: string; isInOrder: boolean }>({
  weight: 2,
  draw: (choice, town) => {
    const work = made(choice, town);
    // Counting from local midnight makes the last day independent of the hour of the draw.
    const midnight = new Date().setHours(0, 0, 0, 0);
    // Once the work is over, no choice is drawn and the page of the batch is the only way left.
    const isInOrder = !work.isOver && choice.one([true, false]);
    return { work, isInOrder, expires: new Date(midnight + choice.one([30, 3, 60]) * DAY).toISOString() };
  },
  says: ({ work, expires, isInOrder }, town) =>
    `Ana types ${isInOrder ? "in the order" : "on the batch's page"} that ${textOf(town, work)} are good until ${expires.slice(0, 10)}.`,
  take: async ({ work, expires, isInOrder }, town) => {
    if (!isInOrder) await save(town, work, { expirationDate: expires });
    else
      await town.call("Ana", "PUT", `/production/orders/${work.id}`, {
        ...{ productionOrder: { batchExpirationDate: expires }, updateMask: { paths: ["batchExpirationDate"] } },
      });
    work.expires = expires;
  },
});

/**
 * One step blocks and unblocks: `blockedAt` decides which of the two it says and sends.
 */
export const blockBatch = step<{ work: Work }>({
  weight: 2,
  draw: (choice, town) => ({ work: made(choice, town) }),
  says: ({ work }, town) => `Nobody may sell ${textOf(town, work)} ${work.blockedAt ? "was wrong" : "from now on"}.`,
  take: async ({ work }, town) => {
    await save(town, work, { status: work.blockedAt ? "BATCH_STATUS_ACTIVE" : "BATCH_STATUS_BLOCKED" });
    // Taken after the save has returned, so that the block is never noted earlier than it was
    // asked for. Taking the block back clears the moment, and with it the check for sales since
    // then.
    work.blockedAt = work.blockedAt ? undefined : new Date().toISOString();
  },
});
