import { ChevronDown, ChevronUp, type LucideIcon } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import type { EditorSectionId } from '../editorTools.ts';
import { useEditor, useEditorState } from '../useEditor.ts';
import styles from './SidebarSection.module.css';

interface SidebarSectionProps {
  id: EditorSectionId;
  title: string;
  icon: LucideIcon;
  /** Stands in the head while the section is open. */
  action?: ReactNode;
  children: ReactNode;
}

export function SidebarSection({ id, title, icon: Icon, action, children }: SidebarSectionProps) {
  const { tools } = useEditor();
  const isOpen = useEditorState(({ openSections }) => openSections[id]);
  const contentId = useId();
  const Chevron = isOpen ? ChevronUp : ChevronDown;
  return (
    <section className={styles.section}>
      <div className={styles.head}>
        <button
          type="button"
          aria-expanded={isOpen}
          aria-controls={contentId}
          className={styles.toggle}
          onClick={() => tools.toggleSection(id)}
        >
          <Icon size={16} aria-hidden />
          <span>{title}</span>
          <Chevron size={16} className={styles.chevron} aria-hidden />
        </button>
        {isOpen && action}
      </div>
      <div id={contentId} hidden={!isOpen} className={styles.content}>
        {isOpen && children}
      </div>
    </section>
  );
}
