// The choices of the look, as the panel names them.

export const avatarPresetOptions = [
  { value: 'robot', label: 'Tovira机器人' },
  { value: 'sun', label: '暖阳' },
  { value: 'leaf', label: '新叶' },
  { value: 'orbit', label: '星环' },
] as const;

/**
 * The value "system" is stored as it stands; applyPersonalization turns it into light or dark.
 */
export const themeOptions = [
  { value: 'light', label: '浅色', hint: '明亮清爽' },
  { value: 'dark', label: '深色', hint: '沉浸创作' },
  { value: 'system', label: '跟随系统', hint: '自动切换' },
] as const;

/**
 * A value that the skin list in choices lacks would be replaced by "amber" when saved.
 */
export const skinOptions = [
  { value: 'amber', label: '暖金', color: '#bd7b3d' },
  { value: 'ocean', label: '海蓝', color: '#367da5' },
  { value: 'forest', label: '松绿', color: '#4b876a' },
  { value: 'violet', label: '鸢紫', color: '#8870b2' },
] as const;

/**
 * "custom" is left out because it needs a picture to be valid.
 */
export const backgroundOptions = [
  { value: 'none', label: '纯净', hint: '专注眼前' },
  { value: 'aurora', label: '极光', hint: '柔和流光' },
  { value: 'dunes', label: '沙丘', hint: '温暖层次' },
] as const;
