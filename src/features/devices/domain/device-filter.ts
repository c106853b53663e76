import { isTargetHub, isTargetHubName } from '@/core/bluetooth/target-hub-name';

const brand = 'kelo';
/** Other equipment of the house that carries the brand in its name. */
const excludedWord = 'tornvale';

/** Why a board cannot be called so. */
export const nameOfOtherEquipment = 'Так называется другое оборудование: плату с этим именем консоль не найдёт';

export const KeloDeviceFilter = {
  acceptsNames(names: readonly string[]): boolean {
    const known = names.map((name) => name.toLowerCase());
    return (
      known.some((name) => name.includes(brand)) &&
      !known.some((name) => name.includes(excludedWord) || isTargetHubName(name))
    );
  },

  /** A hub in the board list would never be connected as a hub. */
  acceptsAdvertisement(advertisement: { readonly names: readonly string[]; readonly services: readonly string[] }) {
    return !isTargetHub(advertisement) && KeloDeviceFilter.acceptsNames(advertisement.names);
  },
};
