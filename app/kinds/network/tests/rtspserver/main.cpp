// An IP camera for tests: `port file` serves the H.264 and AAC of an MP4 file as /camera, to "ada" with "s3cret".
#include <gst/rtsp-server/rtsp-server.h>

int main(int count, char** arguments) {
    if (count != 3) return 2;
    gst_init(nullptr, nullptr);
    GstRTSPServer* server = gst_rtsp_server_new();
    gst_rtsp_server_set_address(server, "127.0.0.1");
    gst_rtsp_server_set_service(server, arguments[1]);
    GstRTSPMediaFactory* camera = gst_rtsp_media_factory_new();
    gst_rtsp_media_factory_set_launch(
        camera,
        g_strdup_printf("( filesrc location=%s ! qtdemux name=in in.video_0 ! queue ! rtph264pay name=pay0 pt=96 "
                        "in.audio_0 ! queue ! rtpmp4gpay name=pay1 pt=97 )",
                        arguments[2]));
    gst_rtsp_media_factory_add_role(camera, "user", GST_RTSP_PERM_MEDIA_FACTORY_ACCESS, G_TYPE_BOOLEAN, TRUE,
                                    GST_RTSP_PERM_MEDIA_FACTORY_CONSTRUCT, G_TYPE_BOOLEAN, TRUE, nullptr);
    gst_rtsp_mount_points_add_factory(gst_rtsp_server_get_mount_points(server), "/camera", camera);
    GstRTSPAuth* login = gst_rtsp_auth_new();
    gst_rtsp_auth_set_supported_methods(login, GST_RTSP_AUTH_DIGEST);
    gst_rtsp_auth_add_digest(login, "ada", "s3cret",
                             gst_rtsp_token_new(GST_RTSP_TOKEN_MEDIA_FACTORY_ROLE, G_TYPE_STRING, "user", nullptr));
    gst_rtsp_server_set_auth(server, login);
    if (gst_rtsp_server_attach(server, nullptr) == 0) return 1;
    g_main_loop_run(g_main_loop_new(nullptr, FALSE));
}
