const brand = 'kelo';
/** Other equipment of the house that carries the brand in its name: target hubs and locks. */
const otherEquipment = ['target', 'tornvale'];

export const hubServiceUuid = '8f4e1801-9d52-4f5b-8f5d-1e8a3c5b7a01';

export const KeloDeviceFilter = {
  acceptsNames(names: readonly string[]): boolean {
    const known = names.map((name) => name.toLowerCase());
    return (
      known.some((name) => name.includes(brand)) &&
      !known.some((name) => otherEquipment.some((word) => name.includes(word)))
    );
  },

  /** A hub in the board list would never be connected as a hub. */
  acceptsAdvertisement(advertisement: { readonly names: readonly string[]; readonly services: readonly string[] }) {
    const isHub = advertisement.services.some((service) => service.toLowerCase() === hubServiceUuid);
    return !isHub && KeloDeviceFilter.acceptsNames(advertisement.names);
  },
};
