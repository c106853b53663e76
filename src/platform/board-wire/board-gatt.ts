const boardUuid = (number: string) => `5b7c${number}-3e52-4a9b-9c3d-6f1e8a2d4b70`;
const standardUuid = (number: string) => `0000${number}-0000-1000-8000-00805f9b34fb`;

/** Services of a shot-counting board, each with its characteristics. */
export const boardGatt = {
  information: {
    service: standardUuid('180a'),
    model: standardUuid('2a24'),
    firmwareVersion: standardUuid('2a26'),
  },
  battery: { service: standardUuid('180f'), level: standardUuid('2a19') },
  access: { service: standardUuid('1800'), name: standardUuid('2a00') },
  /** A browser gives nobody the standard serial number. */
  identity: { service: boardUuid('0010'), serialNumber: boardUuid('0011'), chipId: boardUuid('0012') },
  control: {
    service: boardUuid('0020'),
    limits: boardUuid('0021'),
    statistics: boardUuid('0022'),
    /** Read it to secure the link, too. */
    settings: boardUuid('0023'),
    /** There only when the board wants a bonded, encrypted link. */
    pairingStatus: boardUuid('0024'),
  },
  shots: { service: boardUuid('0030'), request: boardUuid('0031'), answer: boardUuid('0032') },
  management: {
    service: '8d53dc1d-1db7-4cd3-868b-8a527460aa84',
    packets: 'da2e7828-fbce-4e01-ae9e-261174997c48',
  },
} as const;
