const namePrefix = 'kelo target';
const wholeName = 'ulk target hub';

export function isHubName(name: string): boolean {
  const plain = name.trim().toLowerCase().replaceAll('-', '');
  return plain.startsWith(namePrefix) || plain === wholeName;
}
