import { hubGatt } from '@/platform/hub-wire';

/** The one rule for names of target hubs: boards must not take them, or nobody would find the board again. */
export function isTargetHubName(name: string): boolean {
  const plain = name.trim().toLowerCase().replaceAll('-', '');
  return plain.startsWith('kelo target') || plain === 'ulk target hub';
}

interface Advertised {
  readonly names: readonly string[];
  readonly services: readonly string[];
}

export function isTargetHub({ names, services }: Advertised): boolean {
  return services.some((service) => service.toLowerCase() === hubGatt.service) || names.some(isTargetHubName);
}
