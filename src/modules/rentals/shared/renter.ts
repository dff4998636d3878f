import type { RentCarJson } from "#schema/pedido/rent_car_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";

const none = null as unknown as undefined;

/** The driving licence of a person; who has none in the register leaves the rental without one, not with that of the renter before. */
export const licenceOf = ({ driver }: PersonJson = {}): RentCarJson => ({
  customerLicenseNum: driver?.licenseNumber || none,
  customerLicenseExp: driver?.licenseExpiration || none,
  customerDateOfBirth: driver?.birthDate || none,
});
