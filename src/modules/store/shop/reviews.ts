/** What customers say about an item, and what one of them adds. */
import type { ReviewSummaryJson } from "#schema/review/review_pb.js";
import { StoreService as calls } from "#schema/ecommerce/store_calls.js";
import type { StoreReviewJson } from "#schema/ecommerce/store_pb.js";
import type { OnceKey } from "@/core/services/once";
import { ask } from "./api";
import { useStoreConfigStore } from "./storeConfig";

export type ItemType = "product" | "service";
interface NewReview {
  rating: number;
  customerName?: string;
  customerEmail?: string;
  title?: string;
  comment?: string;
  reviewToken?: string;
}

/**
 * The store is looked up with each call, not when the module loads, because Pinia must be running
 * first and the slug may be set later.
 */
const target = (targetId: string, targetType: ItemType) => ({
  slug: useStoreConfigStore().storeSlug,
  targetId,
  targetType,
});

export async function getProductReviews(
  id: string,
  { page, pageSize }: { page: number; pageSize: number },
  type: ItemType = "product",
): Promise<{ reviews: StoreReviewJson[]; hasMore: boolean }> {
  // An answer that lacks its list or its mark reads as no reviews and no further page, so callers
  // can loop over it without a check.
  const { reviews = [], hasMore = false } = await ask(calls.reviews, { ...target(id, type), page, pageSize });
  return { reviews, hasMore };
}
export const getProductReviewSummary = (id: string, type: ItemType = "product"): Promise<ReviewSummaryJson> =>
  ask(calls.reviewSummary, target(id, type));
/**
 * The `once` key comes from the caller and travels beside the request, not within it. What the
 * visitor wrote is spread after the target, whose members a `NewReview` does not have.
 */
export const createReview = (id: string, review: NewReview, once: OnceKey, type: ItemType = "product") =>
  ask(calls.writeReview, { ...target(id, type), ...review }, { once });
