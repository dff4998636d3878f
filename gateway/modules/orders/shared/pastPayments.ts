/** For samples of all areas. */
export { bookPastPayments } from "../pastPayments.ts";
