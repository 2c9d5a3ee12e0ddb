/**
 * What agents may call without asking: tools that only read, and tools that change the scene where the user can see it.
 * `save_scene` asks by itself. All others delete, download, write or run code. Add each new tool to one of the two lists.
 */
export const allowedTools = `
	get_scene_hierarchy list_scenes get_active_scene get_scene_settings save_scene set_scene_settings get_node set_node_transform
	set_node_properties set_node_parent rename_node select_node get_selected_nodes create_primitive_mesh create_instance clone_mesh
	set_mesh_material set_mesh_visibility set_mesh_physics get_mesh_bounding_info create_decal update_decal create_light
	set_light_shadows remove_light_shadows create_clustered_light_container add_light_to_clustered_container
	remove_light_from_clustered_container create_camera set_active_camera get_camera_post_processes set_camera_post_process
	list_materials list_material_types create_material set_material_properties assign_texture_to_material set_environment_texture
	list_assets get_asset_preview instantiate_mesh_asset import_asset reload_asset list_particle_assets instantiate_particle_system
	list_sound_assets create_sound set_sound_properties list_animation_groups play_animation_group stop_animation_group
	create_animation get_instructions open_marketplace search_marketplace list_scripts read_script list_attached_scripts
	get_editor_api list_agent_scripts get_screenshot focus_node stop_scene simulate_input inspect_play_scene get_console_logs`
	.trim()
	.split(/\s+/);

export const askingTools = `
	delete_node delete_animation_group download_marketplace_asset create_script write_script attach_script
	set_script_exported_value detach_script write_agent_script run_agent_script run_project play_scene execute_batch`
	.trim()
	.split(/\s+/);
